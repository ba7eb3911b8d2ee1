/*
 * Makes a new WorkerSocket at each call.
 */
import { WorkerSocket } from './connection.ts';

export const openSocket = () => new WorkerSocket();
