/*
 * Carries files over SFTP on one SSH connection. Signing in checks the host key before the
 * password is used, then a channel is opened and the directory read once, so that a returned
 * transport has already proved all three. Every later request goes through the same limiter, which
 * turns silence or a lost connection into an error. The caller must close the transport; if the
 * setup fails, the client is ended here.
 */
import { once } from 'node:events';
import { posix } from 'node:path';
import { promisify } from 'node:util';
import { Client, type SFTPWrapper } from 'ssh2';
import {
  fingerprintOf,
  type HealthNetTransport,
  type Login,
  piecesOf,
  TIMEOUT_MS,
  TransportError,
  untrusted,
} from './transport.ts';

export async function createSftpTransport(login: Login): Promise<HealthNetTransport> {
  const client = await signIn(login);
  const within = limiterOf(client);
  try {
    const sftp = await within(promisify(client.sftp.bind(client))());
    const { directory } = login.address;
    const at = (name: string) => posix.join(directory, name);
    // The entries are thrown away: this call only finds out whether the directory can be read, and
    // reports any failure as a problem with the directory.
    await within(promisify(sftp.readdir.bind(sftp))(directory)).catch(() => {
      throw new TransportError('directory');
    });
    return {
      upload: (name, bytes, beforeLastPiece) =>
        write(sftp, within, at(name), piecesOf(bytes, beforeLastPiece)),
      async list() {
        const entries = await within(promisify(sftp.readdir.bind(sftp))(directory));
        return entries
          .filter(({ attrs }) => attrs.isFile())
          .map(({ filename, attrs }) => ({ name: filename, size: attrs.size }));
      },
      download: (name) =>
        within(promisify<string, Buffer>((path, done) => sftp.readFile(path, done as never))(at(name))),
      close: () => void client.end(),
    };
  } catch (error) {
    client.end();
    throw error;
  }
}

async function signIn({ address, username, password, trustedKey }: Login): Promise<Client> {
  const client = new Client();
  let shown = '';
  // Some servers ask for the password through prompts instead of the plain password method; each
  // prompt gets the same answer.
  client.on('keyboard-interactive', (_name, _instructions, _language, prompts, answer) =>
    answer(prompts.map(() => password)),
  );
  // The promise also rejects if an error event comes first. It is created before connecting, so
  // that neither outcome can be missed.
  const ready = once(client, 'ready');
  // A connection that breaks later fails the request that is waiting.
  client.on('error', () => {});
  client.connect({
    host: address.host,
    port: address.port,
    username,
    password,
    tryKeyboard: true,
    readyTimeout: TIMEOUT_MS,
    keepaliveInterval: 10_000,
    // The fingerprint is kept outside the callback, because the catch below needs it to tell a
    // refused key from a dead line. Without a trusted key nothing matches, so a first contact ends
    // here.
    hostVerifier(key: Buffer) {
      shown = fingerprintOf(key);
      return shown === trustedKey;
    },
  });
  try {
    await ready;
    // Each request waits for its answer, so holding back small packets would cost a tenth of a second every time.
    client.setNoDelay(true);
    return client;
  } catch (error) {
    client.end();
    if (shown && shown !== trustedKey) throw untrusted(shown, trustedKey);
    const isRefused = (error as { level?: string }).level === 'client-authentication';
    throw new TransportError(isRefused ? 'credentials' : 'unreachable');
  }
}

/** The server confirms each piece before the next one leaves. */
async function write(
  sftp: SFTPWrapper,
  within: Limiter,
  path: string,
  pieces: Iterable<Buffer>,
): Promise<void> {
  const handle = await within(
    promisify<string, Buffer>((file, done) => sftp.open(file, 'w', done as never))(path),
  );
  let position = 0;
  // The pieces are made lazily, so the callback before the last one runs only after the server has
  // confirmed all others. For 200,000 bytes the offsets are 0, 65,536, 131,072, 196,608 and
  // 199,984; if the callback throws, the final 16 bytes stay here.
  for (const piece of pieces) {
    const start = position;
    await within(
      new Promise<void>((resolve, reject) =>
        sftp.write(handle, piece, 0, piece.length, start, (error) => (error ? reject(error) : resolve())),
      ),
    );
    position += piece.length;
  }
  await within(promisify<Buffer, void>((open, done) => sftp.close(open, done as never))(handle));
}

type Limiter = <Result>(request: Promise<Result>) => Promise<Result>;

/** `ssh2` leaves a request open for ever when the server falls silent or the connection breaks. */
function limiterOf(client: Client): Limiter {
  // One promise serves all requests of the connection. The empty catch is needed because an
  // ordinary close rejects it too, when nobody may be waiting, and that would count as an
  // unhandled rejection.
  const lost = Promise.withResolvers<never>();
  lost.promise.catch(() => {});
  client.on('close', () => lost.reject(new TransportError('unreachable')));
  return async (request) => {
    // Each request has its own time limit. Losing the race doesn't cancel the request; the caller
    // merely stops waiting for it.
    const silent = Promise.withResolvers<never>();
    const timeout = setTimeout(() => silent.reject(new TransportError('unreachable')), TIMEOUT_MS);
    try {
      return await Promise.race([request, silent.promise, lost.promise]);
    } finally {
      clearTimeout(timeout);
    }
  };
}
