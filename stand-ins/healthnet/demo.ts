import { join } from 'node:path';
import { findElements } from '#shared/xml/read.ts';
import { HealthNetCns } from './cns.ts';
import { startSftp } from './sftp.ts';

/** The decisions of the demo's CNS, by pathology. */
const decisions: Record<string, string> = { EX4: 'SUS', EX5: 'REF' };

/** The demo's CNS: each practice has a folder of its own, and the replies lie there at the next exchange. */
export async function startDemoHealthNet(top: string): Promise<Record<string, string>> {
  const offices = new Map<string, HealthNetCns>();
  const { address, key } = await startSftp({
    folderOf: (username, password) =>
      /^demo-\w+$/.test(username) && password === 'demo' ? join(top, username) : null,
    onClosed(folder) {
      const office = offices.get(folder) ?? new HealthNetCns(folder, { decides, pays });
      offices.set(folder, office);
      office.answerAll();
      for (const problem of office.problems.splice(0)) console.log(`[demo CNS] ${problem}`);
    },
  });
  return { VUZO_HEALTHNET: address, VUZO_HEALTHNET_KEY: key };
}

function decides(request: Parameters<typeof findElements>[0]): string {
  const pathologies = findElements(request, 'codePathologie').map(({ textContent }) => textContent ?? '');
  return pathologies.map((code) => decisions[code]).find(Boolean) ?? 'ACC';
}

/** Every seventh session is refused, so that there is something to contest. */
const pays = ({ date, net }: { date: string; net: number }) => (Number(date.slice(8)) % 7 ? net : 0);
