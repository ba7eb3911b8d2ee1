import type { Language } from '../languages.ts';

/** The parts of the application that a release note can concern, in the order of their filter. */
export const releaseModules = [
  'general',
  'patients',
  'record',
  'agenda',
  'billing',
  'documents',
  'communication',
  'ai',
] as const;
export type ReleaseModule = (typeof releaseModules)[number];

export interface ReleaseNotesVersion {
  version: string;
  /** YYYY-MM-DD. */
  date: string;
  items: { module: ReleaseModule; text: Record<Language, string> }[];
  /** The address of the installer by its file extension, such as "exe". */
  downloads?: Record<string, string>;
}
