import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { SMTPServer } from 'smtp-server';
import { MAIL_PASSWORD } from './dovecot.ts';

/** "refuse" rejects the message after its data. "silence" takes it and never answers. */
type Failure = 'refuse' | 'silence';

/** An SMTP server that asks for STARTTLS and `MAIL_PASSWORD`, and knows no recipient called "unknown". */
export async function startSmtp(identity: { key: string; cert: string }) {
  const received: { to: string[]; raw: string }[] = [];
  const failures: Failure[] = [];
  const refusal = (responseCode: number, message: string) =>
    Object.assign(new Error(message), { responseCode });
  const server = new SMTPServer({
    key: identity.key,
    cert: identity.cert,
    closeTimeout: 100,
    disableReverseLookup: true,
    onAuth: ({ username, password }, _, done) =>
      password === MAIL_PASSWORD ? done(null, { user: username }) : done(refusal(535, 'Wrong password')),
    onRcptTo: ({ address }, _, done) =>
      done(address.startsWith('unknown@') ? refusal(550, 'No such user') : null),
    async onData(stream, { envelope }, done) {
      const raw = await text(stream);
      const failure = failures.shift();
      if (failure === 'refuse') return done(refusal(554, 'Message refused'));
      received.push({ to: envelope.rcptTo.map(({ address }) => address), raw });
      if (failure !== 'silence') done();
    },
  });
  // Clients hang up without a goodbye.
  server.on('error', () => {});
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    port: (server.server.address() as AddressInfo).port,
    received,
    /** Makes the next message fail. Several calls queue up. */
    next: (failure: Failure) => void failures.push(failure),
    close: () => new Promise<void>((resolve) => server.close(resolve)),
  };
}
