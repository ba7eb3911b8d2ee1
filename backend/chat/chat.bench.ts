import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Desktop } from '#desktop/desktop.ts';
import { type Handler, json, startStandIn } from '#stand-ins/harness.ts';
import { compare, timed } from '../../tools/compare.ts';
import { fillPractice } from '../billing/testing.ts';
import { DoctorCode } from '../core/data/doctor-code.ts';
import { setUserDataFolder } from '../core/data/installation.ts';
import type { DoctorData } from '../core/database.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { removeDataFolder, testDatabase, testMigrationContext } from '../db/testing.ts';
import { seal } from '../online/cipher.ts';
import { keyPairOf, saveDoctorSeed } from '../online/doctor-key.ts';
import { listConversations } from './inbox.ts';
import { cipher } from './keys.ts';
import { syncChat } from './sync.ts';

const MESSAGES = 20_000;
const CONVERSATIONS = 5_000;

/** The first sync against opening the same messages alone, and what it holds up meanwhile. */
export async function bench() {
  const folder = mkdtempSync(join(tmpdir(), 'chat-bench-'));
  setUserDataFolder(folder);
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  const seed = 'bench';
  const { publicKey, privateKey } = keyPairOf(seed);
  // Sealed for the public half of the seed that sync saves in the practice, without which the sync
  // couldn't open them.
  const sealed = Array.from({ length: MESSAGES }, (_, index) =>
    seal(
      Buffer.from(JSON.stringify({ v: 1, type: 'text', body: `Message ${index}`, lang: 'fr' })),
      publicKey,
    ),
  );
  const service = await startStandIn(answers(sealed));
  process.env.VUZO_ONLINE_BACKEND = service.address;
  let longest = 0;
  // A new database for each run keeps it a first sync; a reused one would already hold the
  // messages.
  const sync = async () => {
    const db = fillPractice(testDatabase(), '10000001');
    const here: DoctorData = { doctor: DoctorCode.from('10000001'), db };
    saveDoctorSeed(here, seed);
    let last = performance.now();
    // The timer is due about every millisecond, so a larger gap means that synchronous work kept
    // it waiting: ticks at 100 and 140 ms record 40. The maximum runs over all the syncs.
    const watch = setInterval(() => {
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    }, 1);
    await syncChat(here, true);
    clearInterval(watch);
    listed = here;
  };
  let listed: DoctorData | undefined;
  try {
    const first = await compare(
      'chat-first-sync-of-20000',
      () => timed(sync),
      () =>
        timed(async () => {
          // 20,000 messages in batches of 250 make 80 calls, one after the other.
          for (let from = 0; from < MESSAGES; from += 250)
            await cipher.openAll(sealed.slice(from, from + 250), privateKey);
        }),
      3,
    );
    const start = performance.now();
    listConversations(listed!);
    console.log(
      `chat: longest hold ${longest.toFixed(0)} ms, inbox of ${CONVERSATIONS} read in ${(performance.now() - start).toFixed(0)} ms`,
    );
    return [first];
  } finally {
    await service.close();
    await removeDataFolder(folder);
  }
}

/** The service's lists, without its other work. */
const answers =
  (sealed: readonly string[]): Handler =>
  ({ url }) => {
    const limit = Number(url.searchParams.get('limit'));
    if (url.pathname.endsWith('/conversations')) {
      // Past the end the list runs dry: offset 4,950 with limit 100 gives accounts 4,951 to 5,000,
      // and offset 5,000 gives none.
      const offset = Number(url.searchParams.get('offset'));
      const accounts = Array.from(
        { length: Math.min(limit, CONVERSATIONS - offset) },
        (_, at) => offset + at + 1,
      );
      const at = '2026-01-02 10:00:00';
      return json({
        conversations: accounts.map((id) => ({
          patient_id: id,
          conversation_id: id,
          last_message_id: id,
          last_message_at: at,
        })),
      });
    }
    if (!url.pathname.endsWith('/messages') || url.searchParams.has('updated_after')) return json({});
    // Ids run from 1 without gaps, so after_id is also the index of the next message: after 5,000
    // comes id 5,001, which falls to patient 1 again.
    const after = Number(url.searchParams.get('after_id'));
    const at = '2026-01-02 10:00:00';
    return json({
      messages: sealed.slice(after, after + limit).map((content_for_doctor, index) => ({
        ...{ id: after + index + 1, patient_id: ((after + index) % CONVERSATIONS) + 1, conversation_id: 1 },
        ...{ sender_role: 'patient', content_for_doctor, created_at: at, updated_at: at },
      })),
    });
  };
