const root = document.querySelector("#root");
try {
  root.textContent = "Tavrel " + JSON.parse(await window.webkit.messageHandlers.tavrel.postMessage({ command: "app_version", args: {} }));
} catch (failure) {
  root.textContent = failure.message ?? failure;
}
