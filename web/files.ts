import { backEnd } from './connection.ts';
import type { FileRequest } from './file-call.ts';

/**
 * Lets the service worker ask the back end for files. Browsers that block it in a host page show everything else: only
 * stored files stay closed.
 */
export async function answerFileCalls(window: string): Promise<void> {
  if (!('serviceWorker' in navigator)) return;
  const { serviceWorker } = navigator;
  serviceWorker.addEventListener('message', async ({ data, ports: [port] }) => {
    const request = data as FileRequest;
    if (new URL(request.url).searchParams.get('window') !== window) return;
    port?.postMessage(await backEnd.answerFile(request));
  });
  serviceWorker.startMessages();
  try {
    await serviceWorker.register('/service-worker.js');
    await serviceWorker.ready;
  } catch (error) {
    console.warn('[web demo] stored files can’t be shown:', error);
  }
}
