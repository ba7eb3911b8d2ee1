import type { Page } from 'puppeteer-core';

/** Cuts the window's connection when the back end has run the next such call and answers it. */
export const loseAnswerTo = (page: Page, call: string) =>
  page.evaluate((call) => {
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (text) {
      const frame = JSON.parse(String(text));
      if (frame.call === call) {
        WebSocket.prototype.send = send;
        this.onmessage = ({ data }) => JSON.parse(data).id === frame.id && this.close();
      }
      send.call(this, text);
    };
  }, call);
