import type { Page } from 'puppeteer-core';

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
