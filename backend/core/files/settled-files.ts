import type { Stats } from 'node:fs';

/** Changes with a file's content. */
export const signatureOf = ({ size, mtimeMs }: Stats): string => `${size}@${mtimeMs}`;

/** When a file was last touched here. A copy keeps its modification time, but not its change time. */
export const touchedAt = ({ stats }: { stats: Stats }): number => stats.ctimeMs;
