/** Opens the connection to the back end. The web demo replaces this file: there it leads to a worker of the page. */
export const openSocket = (window: string): WebSocket =>
  new WebSocket(`${location.origin.replace('http', 'ws')}/bridge?window=${window}`);
