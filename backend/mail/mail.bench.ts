import { setTimeout as sleep } from 'node:timers/promises';
import { ImapFlow } from 'imapflow';
import type { Desktop } from '#desktop/desktop.ts';
import { serverCertificate } from '#stand-ins/cns/certificates.ts';
import { MAIL_PASSWORD, startDovecot } from '#stand-ins/mail/dovecot.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testMigrationContext } from '../db/testing.ts';
import { mail } from './feature.ts';
import { summaryFields } from './mailboxes/imap/listing.ts';
import { segmentOf } from './mailboxes/mailbox.ts';
import { renderMessageContent, warmUpDisplay } from './reading/display.ts';

const MESSAGES = 20_000;
const DISPLAY_AIM_MS = 150;

/** The first page of a large inbox against the bare IMAP fetch of it, and a message from its bytes to its safe HTML. */
export async function bench() {
  const identity = serverCertificate();
  const imap = await startDovecot(identity);
  const installation = openInstallation();
  process.env.VUZO_MAIL_CA = identity.ca;
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  const auth = { user: 'anna', pass: MAIL_PASSWORD };
  const tls = { ca: identity.ca };
  const bare = new ImapFlow({ host: '127.0.0.1', port: imap.port, secure: true, auth, tls, logger: false });
  try {
    for (let index = 0; index < MESSAGES; index++)
      imap.deliver(
        'anna',
        `From: Patient ${index} <p${index}@example.org>\nSubject: Question ${index}\n\nBonjour\n`,
      );
    await bare.connect();
    await bare.mailboxOpen('INBOX');
    const ask = await addDoctor().userWithout();
    const { id: accountId } = await ask('add-imap-email-account', {
      email: 'anna@example.org',
      imap_host: '127.0.0.1',
      imap_port: imap.port,
      imap_username: auth.user,
      imap_password: auth.pass,
    });

    const [pages, fetches, displays]: [number[], number[], number[]] = [[], [], []];
    for (let round = 0; round < 41; round++) {
      pages.push(await timeOf(() => ask('mail-messages', { accountId, folder: 'INBOX', previews: false })));
      // With 20000 messages the range is 19951:20000, the fifty delivered last. Both timings are
      // taken in each round, so a slow spell of the machine weighs on both.
      fetches.push(await timeOf(() => bare.fetchAll(`${MESSAGES - 49}:${MESSAGES}`, summaryFields)));
    }
    const html =
      '<p style="color:#333">Bonjour <b>Docteur</b>, <a href="https://example.org">voici</a>.</p>'.repeat(
        200,
      );
    for (let round = 0; round < 5; round++) {
      // As when somebody reads the list before opening a message.
      warmUpDisplay();
      // The warm-up isn't awaited, so the pause gives it two seconds before the clock starts.
      await sleep(2000);
      displays.push(await timeOf(() => renderMessageContent([segmentOf(html, true)])));
    }
    return [
      figure('mail-first-page', median(pages), median(fetches)),
      figure('mail-message-rendered', median(displays), DISPLAY_AIM_MS),
    ];
  } finally {
    // The clients are closed before the server that they talk to.
    bare.close();
    await mail.stop();
    await Promise.all([imap.close(), installation.close()]);
  }
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await work();
  return performance.now() - start;
}

/**
 * Sorts the given array in place. For 41 rounds it takes index 20 and for 5 rounds index 2, the
 * exact middle; an even count would give the upper of the two middle values.
 */
const median = (times: number[]) => times.sort((one, other) => one - other)[times.length >> 1]!;
/**
 * A ratio below 1 beats the yardstick: 75 ms against an aim of 150 gives 0.5.
 */
const figure = (name: string, value: number, against: number) => ({
  name,
  value,
  unit: 'ms',
  against,
  ratio: value / against,
});
