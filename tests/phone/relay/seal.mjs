// End-to-end encryption between phone and computer, with WebCrypto alone. Runs in Node 20 and in pages that have
// WebCrypto (https, or http on localhost).
const { subtle } = globalThis.crypto;
const bytesOf = (text) => new TextEncoder().encode(text);
const curve = { name: "ECDH", namedCurve: "P-256" };
export const label = "tavrel-relay-v1";
export const pieceLength = 700_000;

export function encode(bytes) {
  let text = "";
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");
}
export const decode = (text) =>
  Uint8Array.from(atob(text.replaceAll("-", "+").replaceAll("_", "/")), (letter) => letter.charCodeAt(0));

/** A new pair of keys: {privateKey, publicText}. */
export async function makeKeys() {
  const { privateKey, publicKey } = await subtle.generateKey(curve, true, ["deriveBits"]);
  return { privateKey, publicText: encode(new Uint8Array(await subtle.exportKey("raw", publicKey))) };
}

/** The session's AES key. `pair` goes in as text, not as the bytes that it spells. */
export async function sessionKey(privateKey, publicText, pair, extractable = false) {
  const other = await subtle.importKey("raw", decode(publicText), curve, false, []);
  const secret = await subtle.deriveBits({ name: "ECDH", public: other }, privateKey, 256);
  const material = await subtle.importKey("raw", secret, "HKDF", false, ["deriveKey"]);
  const algorithm = { name: "HKDF", hash: "SHA-256", salt: bytesOf(pair), info: bytesOf(label) };
  return subtle.deriveKey(algorithm, material, { name: "AES-GCM", length: 256 }, extractable, ["encrypt", "decrypt"]);
}

/** `direction`: "p2c" from the phone, "c2p" from the computer. Only test vectors specify the nonce. */
export async function seal(key, direction, plain, nonce = crypto.getRandomValues(new Uint8Array(12))) {
  const closed = await subtle.encrypt({ name: "AES-GCM", iv: nonce, additionalData: bytesOf(direction) }, key, plain);
  const sealed = new Uint8Array(12 + closed.byteLength);
  sealed.set(nonce);
  sealed.set(new Uint8Array(closed), 12);
  return encode(sealed);
}
export async function open(key, direction, text) {
  const sealed = decode(text);
  const algorithm = { name: "AES-GCM", iv: sealed.subarray(0, 12), additionalData: bytesOf(direction) };
  return new Uint8Array(await subtle.decrypt(algorithm, key, sealed.subarray(12)));
}

/** `id:index:count:piece`, in both directions. */
export function cut(id, text) {
  const count = Math.max(1, Math.ceil(text.length / pieceLength));
  return Array.from({ length: count }, (_, i) =>
    [id, i, count, text.slice(i * pieceLength, (i + 1) * pieceLength)].join(":"),
  );
}
