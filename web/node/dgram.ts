/*
 * Sockets whose connect fails a microtask later, so a listener added right after the call still
 * hears it.
 */
import { EventEmitter } from 'events';

class Socket extends EventEmitter {
  connect() {
    queueMicrotask(() => this.emit('error', new Error('a page has no network address')));
  }
  close() {}
}

export const createSocket = () => new Socket();
