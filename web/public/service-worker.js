// Lets the back end in the page answer the addresses of files, which a static web server doesn't have.
addEventListener('install', () => skipWaiting());
addEventListener('activate', (event) => event.waitUntil(clients.claim()));
addEventListener('fetch', (event) => {
  const { request } = event;
  const url = new URL(request.url);
  if (url.origin !== location.origin) return;
  if (url.pathname.startsWith('/call/')) event.respondWith(askPage(request));
  // A page's address is none of a file: the application finds the page.
  else if (request.mode === 'navigate' && !/\.\w+$/.test(url.pathname)) event.respondWith(fetch('/'));
});

/** Asks all windows. Only the one that the address names will answer. */
async function askPage(request) {
  const { url, method } = request;
  const headers = Object.fromEntries(request.headers);
  const bytes = method === 'GET' ? null : new Uint8Array(await request.arrayBuffer());
  const windows = await clients.matchAll({ type: 'window', includeUncontrolled: true });
  const { status, body, ...answer } = await new Promise((resolve) => {
    for (const window of windows) {
      const { port1, port2 } = new MessageChannel();
      port1.onmessage = ({ data }) => resolve(data);
      window.postMessage({ url, method, headers, body: bytes }, [port2]);
    }
  });
  return new Response(body, { status, headers: answer.headers });
}
