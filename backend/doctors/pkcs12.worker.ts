import { serveTasks } from '../core/processes/worker.ts';
import { extractP12KeyAndCert, otherHolder } from './pkcs12.ts';

/** Runs in a worker, because checking the password of some files takes seconds. */
export const pkcs12Tasks = serveTasks({ extractP12KeyAndCert, otherHolder });
