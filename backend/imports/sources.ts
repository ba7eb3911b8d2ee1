import { gecamed } from './gecamed/source.ts';
import { gestomed } from './gestomed/source.ts';
import { medicus } from './medicus/source.ts';
import { medipro } from './medipro/source.ts';
import { praxis } from './praxis/source.ts';
import type { ImportSource } from './source.ts';

/** The programs from which a practice can move in, in the order in which they are offered. */
export const importSources: readonly ImportSource[] = [medipro, gecamed, medicus, praxis, gestomed];
