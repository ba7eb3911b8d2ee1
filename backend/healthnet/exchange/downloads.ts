import type { DoctorData } from '../../core/database.ts';
import { healthNetConfig } from '../config.ts';
import { parseHealthNetFileName } from '../messages/file-names.ts';
import { providerCode } from '../records/people.ts';
import { billerCodeOf } from './connection.ts';
import { applyRetaut } from './retaut.ts';
import { applyRetfac } from './retfac.ts';
import { storeReply } from './stored-replies.ts';
import type { HealthNetTransport, ServerFile } from './transport.ts';

/** No reply comes near this size, and reading one takes fifty times the memory. */
const LARGEST_REPLY = 5 * 1024 ** 2;

/**
 * Applies the replies to this practice that are new. One that can't be read may still be on its way to the server, so
 * each run tries it again; it holds up no other.
 */
export async function* downloadReplies(
  here: DoctorData,
  transport: HealthNetTransport,
  onServer: readonly ServerFile[],
) {
  const { db } = here;
  const known = new Set(
    db.all<{ name: string }>`SELECT name FROM cns_files WHERE direction = 'down' AND state <> 'error'`.map(
      ({ name }) => name,
    ),
  );
  // What was sent before the practice joined or left an association is answered under the code of then.
  const sentUnder = db.all<{ code: string }>`
    SELECT DISTINCT substr(name, 2, 8) AS code FROM cns_files WHERE direction = 'up'`.map(({ code }) => code);
  const ours = [billerCodeOf(db), providerCode(db), ...sentUnder].filter((code) => /^\d{8}$/.test(code));
  for (const { name, size } of onServer) {
    const parsed = known.has(name) ? null : parseHealthNetFileName(name);
    if (parsed?.cadre !== healthNetConfig().cadre || !ours.includes(parsed.billerCode)) continue;
    const { type } = parsed;
    if (type !== 'RETAUT' && type !== 'RETFAC') continue;
    let xml = '';
    try {
      if (size > LARGEST_REPLY) throw new Error('healthnet:tooLarge');
      xml = (await transport.download(name)).toString();
      if (type === 'RETAUT') applyRetaut(here, name, xml);
      else applyRetfac(here, name, xml);
    } catch (error) {
      const problem = (error as Error).message.slice(0, 300);
      console.error('[healthnet] reply not applied', name, problem);
      // Throws if the connection itself is broken, which ends the run.
      if (!xml) await transport.list();
      storeReply(here, type, name, xml, { state: 'error', reject_reason: problem });
      continue;
    }
    yield;
  }
}
