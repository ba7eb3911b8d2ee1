/*
 * Passes on the package's emitter, and accepts setMaxListeners without doing anything.
 */
import { EventEmitter, once } from 'events';

export { EventEmitter, once };
export const setMaxListeners = () => {};
export default EventEmitter;
