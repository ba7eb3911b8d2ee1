import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// Before anything else reads a file. Each read from a disk that hangs keeps a thread, and all others need one too.
process.env.UV_THREADPOOL_SIZE = '64';

// The next start loads what this one has compiled. Whoever can write beside the program could change it as well.
enableCompileCache(join(import.meta.dirname, 'compiled'));
await import('./app/command-line.ts');
