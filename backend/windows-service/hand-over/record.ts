import { join } from 'node:path';
import { z } from 'zod';
import { readJsonIfWhole, writeJson } from '../../core/files/files.ts';
import { serverFolder } from '../../core/processes/service-mode.ts';
import { pathChange } from './path-changes.ts';

const folderToProve = z.object({
  /** For messages: a doctor, or the program that delivers there. */
  owner: z.string(),
  path: z.string(),
  /** The mark of the disk that keeps a doctor's documents. */
  disk: z.string().nullable().default(null),
  /** The service writes there. */
  isWritten: z.boolean().default(false),
});
export type FolderToProve = z.output<typeof folderToProve>;

const failure = z.object({
  step: z.enum(['register', 'profile', 'marker', 'start', 'remove']),
  errorCode: z.string(),
  message: z.string().optional(),
  reason: z.string().optional(),
  path: z.string().optional(),
  doctor: z.string().optional(),
  state: z.string().optional(),
  /** False if the computer isn't as it was before. */
  undone: z.boolean().optional(),
});
export type HandOverFailure = z.output<typeof failure>;

/** How far a hand-over to the service, or the way back, has come. It lies in the server's folder, for all processes. */
const record = z.object({
  /** The application registered the service itself, so taking the server back removes it again. */
  createdService: z.boolean().default(false),
  /** "staged" until the service serves, which makes it "complete"; "returning" until it is "removed". */
  phase: z.enum(['staged', 'complete', 'returning', 'removed']).nullable().default(null),
  paths: z.array(pathChange).default([]),
  check: z
    .object({
      id: z.string(),
      folders: z.array(folderToProve),
      /** Only the keys of all stored secrets can open it. */
      sealed: z.string(),
    })
    .nullable()
    .default(null),
  /** What went wrong after the windows had closed, until somebody has read it. */
  failure: failure.nullable().default(null),
});
export type HandOverRecord = z.output<typeof record>;

const fileIn = (server: string) => join(server, 'hand-over.json');

export const readHandOver = (server: string = serverFolder()): HandOverRecord =>
  record.safeParse(readJsonIfWhole(fileIn(server))).data ?? record.parse({});

export function changeHandOver(change: Partial<HandOverRecord>, server: string = serverFolder()): void {
  writeJson(fileIn(server), { ...readHandOver(server), ...change });
}
