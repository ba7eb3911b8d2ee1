/*
 * Fetches the signed list of releases from the file host and picks the one that this computer can
 * install. The list is parsed only after its signature has been verified. The choice then weighs
 * the platform, the own version, the schema step and the version of the practice server. A refused
 * download or signature is thrown as an `UpdateError`, whose reason tells callers what kind of
 * failure it was.
 */
import { createPublicKey, verify } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import type { UpdateFailureReason } from '#shared/updates/state.ts';
import { compareVersions } from '#shared/updates/versions.ts';
import { resourcesFolder } from '../core/files/resources.ts';
import { version as ownVersion } from '../core/processes/version.ts';
import { LAST_STEP } from '../db/steps/steps.ts';
import { callService } from '../network/services.ts';

/**
 * The patterns allow no slash in `version` or `file`, so neither can lead out of a folder that it
 * is joined to.
 */
const release = z.object({
  version: z.string().regex(/^\d+(\.\d+){1,3}$/),
  /** The operating system and processor, such as "win32-x64". */
  platform: z.string(),
  /** The name of its ZIP beside the list. */
  file: z.string().regex(/^[\w][\w.-]*\.zip$/),
  size: z.number().int().positive(),
  sha512: z.string().regex(/^[\da-f]{128}$/i),
  /** The last schema step that it knows. */
  lastStep: z.number().int(),
});
export type Release = z.output<typeof release>;

const list = z.object({ releases: z.array(release) });

export class UpdateError extends Error {
  constructor(
    readonly reason: UpdateFailureReason,
    message: string,
  ) {
    super(message);
  }
}

/** Returns the published releases, once the maker's signature is verified. */
export async function fetchReleases(signal: AbortSignal, publicKey = ownKey()): Promise<Release[]> {
  const files = ['release.json', 'release.json.sig'];
  const [text, signature] = await Promise.all(files.map((name) => fetchFile(name, signal)));
  // The signature covers the exact bytes received, so they are checked before any decoding. With
  // null as the algorithm, the type of the key decides the digest. The signature file holds base64
  // text.
  if (!verify(null, text!, publicKey, Buffer.from(String(signature), 'base64')))
    throw new UpdateError('signature', 'the list of releases is not signed by the maker');
  // One malformed entry makes the whole list throw here, unlike the release notes, where it would
  // just be left out.
  return list.parse(JSON.parse(String(text))).releases;
}

const ownKey = () => createPublicKey(readFileSync(join(resourcesFolder, '..', 'update-key.pem')));

/** Returns the newest release that this computer can take, up to the version of its practice server. */
export function chooseRelease(releases: readonly Release[], newestAllowed: string | null): Release | null {
  const refusals: string[] = [];
  const fitting = releases.filter(({ version, platform, lastStep }) => {
    // The first reason that applies is the one logged. With a server at 2.1.0, a release 2.2.0 is
    // refused and 2.1.0 passes; null sets no limit. A release whose last step is below ours
    // couldn't open data that this version has already migrated.
    const because =
      platform !== `${process.platform}-${process.arch}`
        ? 'it is for another system'
        : compareVersions(version, ownVersion) <= 0
          ? 'it is not newer'
          : lastStep < LAST_STEP
            ? 'it does not know this data'
            : newestAllowed && compareVersions(version, newestAllowed) > 0
              ? `the practice server has ${newestAllowed}`
              : null;
    if (because) refusals.push(`${version} for ${platform}: ${because}`);
    return !because;
  });
  if (!fitting.length) console.log(`[updates] nothing to install (${refusals.join('; ')})`);
  // `filter` made a new array, so sorting it in place leaves the caller's list as it was.
  return fitting.sort((a, b) => compareVersions(b.version, a.version))[0] ?? null;
}

async function fetchFile(name: string, signal: AbortSignal): Promise<Buffer> {
  const { ok, status, body } = await callService('fileHost', { path: feedPath() + name, signal });
  if (!ok) throw new UpdateError('download', `the file host answers ${status} for ${name}`);
  return body;
}

/** Where this edition's releases for this system are on the file host. */
export function feedPath(program = process.execPath, platform: string = process.platform): string {
  const edition = /folvane|vendaliss/i.test(program) ? 'folvane' : 'corvantide';
  // The slash at the end is needed, because `fetchFile` appends the file name directly.
  return `/kuz-updates/${edition}/${platform === 'darwin' ? 'mac-arm' : 'win'}/none/`;
}
