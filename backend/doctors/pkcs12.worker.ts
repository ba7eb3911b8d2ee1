import { serveTasks } from '../core/worker.ts';
import { extractP12KeyAndCert } from './pkcs12.ts';

/** Some files are made so that trying a password takes seconds. */
export const pkcs12Tasks = serveTasks({ extractP12KeyAndCert });
