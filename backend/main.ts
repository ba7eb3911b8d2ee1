import { enableCompileCache } from 'node:module';
import { join } from 'node:path';

// The next start loads what this one has compiled. Whoever can write beside the program could change it as well.
enableCompileCache(join(import.meta.dirname, 'compiled'));
await import('./app/command-line.ts');
