declare global {
  interface Window {
    vuzoOpenOutside(address: string): void;
    vuzoResized(): void;
  }
}

/**
 * Runs in every document of a window, before its own scripts. It is serialised, so it can't use anything outside
 * itself.
 */
export function prepareDocument(windowKey: string): void {
  if (window !== top || location.protocol !== 'http:') return;
  sessionStorage.setItem('vuzo-window', windowKey);
  dispatchEvent(new Event('vuzo-window'));
  const isForeign = (address: string) => new URL(address, location.href).origin !== location.origin;

  // External addresses open in the system's default program, whether from a link or from a script.
  navigation.addEventListener('navigate', (event) => {
    if (!isForeign(event.destination.url) || !event.cancelable || event.downloadRequest !== null) return;
    event.preventDefault();
    window.vuzoOpenOutside(event.destination.url);
  });
  window.open = (address = '') => {
    if (isForeign(String(address))) window.vuzoOpenOutside(new URL(address, location.href).href);
    return null;
  };
  const keepInWindow = (event: MouseEvent) => {
    const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement);
    const wantsWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!link?.href || event.button === 2 || (link.target !== '_blank' && !wantsWindow)) return;
    event.preventDefault();
    window.open(link.href);
  };
  addEventListener('click', keepInWindow);
  addEventListener('auxclick', keepInWindow);

  // The browser would ask whether to switch on its "caret browsing".
  addEventListener('keydown', (event) => event.key === 'F7' && event.preventDefault());
  // It would save the page, with its patients' names, as a file.
  const isSave = ({ key, ctrlKey, metaKey }: KeyboardEvent) =>
    (ctrlKey || metaKey) && key.toLowerCase() === 's';
  addEventListener('keydown', (event) => isSave(event) && event.preventDefault());

  // Has the browser ask us before it closes the window.
  addEventListener('beforeunload', (event) => event.preventDefault());
  addEventListener('resize', () => window.vuzoResized());
}
