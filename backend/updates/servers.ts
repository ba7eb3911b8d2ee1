import { compareVersions } from '#shared/updates/versions.ts';
import { getDoctorClientToken, getIsClient, knownDoctors } from '../core/data/installation.ts';
import { addressOfDoctor, doctorAt } from '../network/discovery.ts';

/**
 * The newest version that this workstation may take: the oldest of its practice servers, which accept what the version
 * before theirs sends. Null where the databases are, which takes any.
 */
export async function newestAllowedVersion(): Promise<string | null> {
  if (!getIsClient()) return null;
  const addresses = new Set(knownDoctors().filter(getDoctorClientToken).map(addressOfDoctor).filter(Boolean));
  const served = await Promise.all([...addresses].map(doctorAt));
  const versions = served.flatMap((server) => server?.version ?? []);
  return versions.sort(compareVersions)[0] ?? NONE;
}

/** Older than any release: without an answer from a server nothing is installed. */
const NONE = '0.0';

export async function serversAllow(version: string): Promise<boolean> {
  const newest = await newestAllowedVersion();
  return newest === null || compareVersions(version, newest) <= 0;
}
