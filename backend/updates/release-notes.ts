/*
 * Turns the JSON of release notes that ships in a version's resources into typed entries. Reading
 * and parsing are split: a file that is missing or isn't JSON throws, while a malformed version or
 * item inside it is dropped without a message. The parser can therefore be given content from any
 * source.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { type Language, languages } from '#shared/languages.ts';
import { type ReleaseNotesVersion, releaseModules } from '#shared/updates/release-notes.ts';
import { resourcesFolder } from '../core/files/resources.ts';

const FILE = 'release-notes.json';
const MOST_VERSIONS = 100;
const MOST_ITEMS = 50;

const item = z.object({
  module: z.enum(releaseModules),
  text: z.object(
    Object.fromEntries(languages.map((language) => [language, z.string().min(1)])) as Record<
      Language,
      z.ZodString
    >,
  ),
});

const versionFields = z.object({
  version: z.string().regex(/^\d+(\.\d+){1,3}$/),
  date: z.iso.date(),
  items: z.array(z.unknown()),
  downloads: z.unknown().optional(),
});

const installerAddress = z.url({ protocol: /^https$/ });

/** Reads the notes that come with this version, or with an unpacked later one. Throws if they can't be read. */
export function readReleaseNotes(versionFolder = join(resourcesFolder, '..')): ReleaseNotesVersion[] {
  return parseReleaseNotes(JSON.parse(readFileSync(join(versionFolder, 'resources', FILE), 'utf8')));
}

/** Leaves out whatever doesn't have the form of a note. */
export function parseReleaseNotes(content: unknown): ReleaseNotesVersion[] {
  // `Object(null)` is an empty object, so even null content ends in an empty list and not in a
  // TypeError.
  const { versions } = Object(content);
  if (!Array.isArray(versions)) return [];
  return versions.slice(0, MOST_VERSIONS).flatMap((entry) => {
    const { data } = versionFields.safeParse(entry);
    // Items are checked one at a time, so a bad one costs only itself. One with an unknown module,
    // or without text in one of the languages, fails.
    const items = data?.items.slice(0, MOST_ITEMS).flatMap((each) => item.safeParse(each).data ?? []);
    if (!data || !items?.length) return [];
    const downloads = Object.entries(Object(data.downloads)).filter(
      (each): each is [string, string] =>
        /^\w+$/.test(each[0]) && installerAddress.safeParse(each[1]).success,
    );
    // With no valid address the spread gets 0, which adds no `downloads` key at all.
    return {
      version: data.version,
      date: data.date,
      items,
      ...(downloads.length && { downloads: Object.fromEntries(downloads) }),
    };
  });
}
