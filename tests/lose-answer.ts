import type { Page } from 'puppeteer-core';

/** Keeps the answers to such calls from the window, until the function that it returns is called. */
export async function delayAnswersTo(page: Page, call: string): Promise<() => Promise<void>> {
  await page.evaluate((call) => {
    const { send } = WebSocket.prototype;
    const released = Promise.withResolvers<void>();
    Object.assign(window, { releaseAnswers: released.resolve });
    const ids = new Set<number>();
    WebSocket.prototype.send = function (text) {
      const frame = JSON.parse(String(text));
      if (frame.call === call) ids.add(frame.id);
      const { onmessage } = this;
      if (ids.size === 1 && ids.has(frame.id))
        this.onmessage = async (event) => {
          if (ids.has(JSON.parse(event.data).id)) await released.promise;
          onmessage!.call(this, event);
        };
      send.call(this, text);
    };
  }, call);
  return () => page.evaluate(() => (window as unknown as { releaseAnswers(): void }).releaseAnswers());
}

/** Cuts the window's connection when the back end has run the next such call and answers it. A refused one hasn't run. */
export const loseAnswerTo = (page: Page, call: string) =>
  page.evaluate((call) => {
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (text) {
      const frame = JSON.parse(String(text));
      const { onmessage } = this;
      if (frame.call === call) {
        this.onmessage = (event) => {
          const { id, refusal } = JSON.parse(event.data);
          if (id !== frame.id || refusal) return onmessage!.call(this, event);
          WebSocket.prototype.send = send;
          this.close();
        };
      }
      send.call(this, text);
    };
  }, call);

/** Such calls of the window fail, as if the practice server were silent, until the function that it returns is called. */
export async function failCallsOf(page: Page, call: string): Promise<() => Promise<void>> {
  await page.evaluate((call) => {
    Object.assign(window, { failing: call });
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (text) {
      const frame = JSON.parse(String(text));
      if (frame.call !== (window as unknown as { failing: string }).failing) return send.call(this, text);
      const refusal = { code: 'server_unreachable', detail: { timedOut: true } };
      this.onmessage!(new MessageEvent('message', { data: JSON.stringify({ id: frame.id, refusal }) }));
    };
  }, call);
  return () => page.evaluate(() => void Object.assign(window, { failing: '' }));
}
