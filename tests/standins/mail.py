#!/usr/bin/env python3
"""Stand-in for a mail server: mail.py FOLDER

FOLDER/inbox contains the messages, each in a file named after its id. FOLDER/unread has a file for each unread one.
Saved and sent messages are written to FOLDER/drafts and FOLDER/sent, and the received commands to FOLDER/log. Prints the
ports for IMAP with TLS, for SMTP with STARTTLS and for SMTP without TLS. The certificate is FOLDER/server.pem.
The user name selects the behavior: "mute" gets no answer to LOGOUT, "huge" gets endless messages, "bare" has no folders,
and "jana" has a drafts folder that can be recognized only by its name.
"""
import os, re, socket, ssl, subprocess, sys, threading

os.makedirs(sys.argv[1], exist_ok=True)
os.chdir(sys.argv[1])
for folder in ("inbox", "unread", "drafts", "sent"):
    os.makedirs(folder, exist_ok=True)
subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:prime256v1", "-nodes", "-days", "2",
                "-subj", "/CN=localhost", "-addext", "subjectAltName=DNS:localhost", "-keyout", "key.pem", "-out", "server.pem"],
               check=True, stderr=subprocess.DEVNULL)
tls = ssl.create_default_context(ssl.Purpose.CLIENT_AUTH)
tls.load_cert_chain("server.pem", "key.pem")
lock = threading.Lock()


def log_command(line):
    with lock, open("log", "a") as log:
        log.write(line + "\n")


def save_message(folder, data):
    with lock, open("%s/%d" % (folder, len(os.listdir(folder)) + 1), "wb") as file:
        file.write(data)


def ids(folder="inbox"):
    return sorted(int(name) for name in os.listdir(folder))


def source(id):
    with open("inbox/%d" % id, "rb") as file:
        return file.read()


def matching(key):
    if key == "ALL":
        return ids()
    if key == "UNSEEN":
        return ids("unread")
    texts = [text.lower().encode() for text in re.findall('TEXT "([^"]*)"', key)]
    return [id for id in ids() if all(text in source(id).lower() for text in texts)]


def fetch(send_line, numbers, item, user):
    for id in (id for id in ids() if str(id) in numbers.split(",")):
        data = source(id)
        if item == "BODY.PEEK[HEADER]":
            data = data.split(b"\r\n\r\n")[0] + b"\r\n\r\n"
        elif item != "BODY.PEEK[]":
            os.path.exists("unread/%d" % id) and os.remove("unread/%d" % id)
        size = 9 << 30 if user == "huge" else len(data)
        send_line("* %d FETCH (FLAGS () UID %d %s {%d}" % (id, id, item.replace(".PEEK", ""), size), data, b")\r\n")


def imap(connection):
    connection = tls.wrap_socket(connection, server_side=True)
    lines, user = connection.makefile("rb"), ""

    def send_line(line, *data):
        connection.sendall(line.encode() + b"\r\n" + b"".join(data))

    send_line("* OK ready")
    for line in lines:
        tag, command = line.decode().rstrip("\r\n").split(" ", 1)
        log_command(command)
        if login := re.fullmatch('LOGIN "(.*)" "(.*)"', command):
            user = login[1]
            if login[2] != 'sec\\"ret':
                send_line(tag + " NO [AUTHENTICATIONFAILED] no")
                continue
        elif search := re.fullmatch("UID SEARCH (.*)", command):
            send_line("* SEARCH" + "".join(" %d" % id for id in matching(search[1])))
        elif requested := re.fullmatch(r"UID FETCH ([\d,]+) \(UID (.*)\)", command):
            fetch(send_line, requested[1], requested[2], user)
        elif command == 'LIST "" *' and user == "jana":
            send_line('* LIST (\\HasNoChildren) "/" "Entw&APw-rfe"')
        elif command == 'LIST "" *' and user != "bare":
            send_line('* LIST (\\HasNoChildren) "/" "Old drafts"')
            send_line('* LIST (\\HasNoChildren \\Drafts) "/" "My \\"new\\" &AOk-crits"')
        elif append := re.fullmatch(r'APPEND "(?:My \\"new\\" &AOk-crits|Entw&APw-rfe)" \{(\d+)\}', command):
            send_line("+ go on")
            save_message("drafts", lines.read(int(append[1])))
            lines.readline()
        elif command == "LOGOUT" and user == "mute":
            continue
        send_line(tag + " OK done")


def smtp(offers_tls):
    def serve(connection):
        lines = connection.makefile("rb")
        connection.sendall(b"220 ready\r\n")
        while line := lines.readline():
            command = line.decode().rstrip("\r\n")
            log_command(command)
            if command.startswith("EHLO"):
                secured = isinstance(connection, ssl.SSLSocket)
                reply = "250-hello\r\n250 " + ("AUTH PLAIN" if secured else "STARTTLS" if offers_tls else "SIZE")
            elif command == "STARTTLS":
                connection.sendall(b"220 go on\r\n")
                connection = tls.wrap_socket(connection, server_side=True)
                lines = connection.makefile("rb")
                continue
            elif command == "AUTH PLAIN":
                connection.sendall(b"334 \r\n")
                lines.readline()
                reply = "235 yes"
            elif command == "DATA":
                connection.sendall(b"354 go on\r\n")
                save_message("sent", b"".join(iter(lines.readline, b".\r\n")))
                reply = "250-2.0.0 taken\r\n250 as number 7"
            elif command.startswith("RCPT TO:<nobody@"):
                reply = "550 5.1.1 Nobody of that name"
            elif command == "QUIT":
                continue  # sends no answer and keeps the connection open
            else:
                reply = "250 yes"
            connection.sendall(reply.encode() + b"\r\n")

    return serve


def listen(serve):
    server = socket.create_server(("127.0.0.1", 0))

    def accept():
        while True:
            connection, _ = server.accept()
            threading.Thread(target=serve_until_closed, args=(serve, connection), daemon=True).start()

    threading.Thread(target=accept, daemon=True).start()
    return server.getsockname()[1]


def serve_until_closed(serve, connection):
    try:
        serve(connection)
    except OSError:
        pass


print(listen(imap), listen(smtp(True)), listen(smtp(False)), flush=True)
sys.stdin.read()
