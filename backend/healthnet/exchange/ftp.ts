/*
 * Signs in to a file server over FTP, plain or with TLS, and hands out the open connection as
 * upload, list, download and close. With TLS, the certificate is settled before the login, so the
 * password isn't sent to a server whose key is still in question. The four methods share one
 * client, which the receiver has to close; a sign-in that fails closes it here.
 */
import { Readable, Writable } from 'node:stream';
import type { ConnectionOptions, TLSSocket } from 'node:tls';
import { Client, FTPError } from 'basic-ftp';
import {
  fingerprintOf,
  type HealthNetTransport,
  type Login,
  piecesOf,
  TIMEOUT_MS,
  TransportError,
  untrusted,
} from './transport.ts';

/** For FTP, and for FTP over TLS. */
export async function createFtpTransport(login: Login): Promise<HealthNetTransport> {
  const client = await signIn(login);
  return {
    async upload(name, bytes, beforeLastPiece) {
      // The stream counts pieces, not bytes, so a mark of 1 keeps at most one waiting. A higher
      // mark would draw pieces early, and the last one with them, long before the server has taken
      // those ahead of it.
      await client.uploadFrom(Readable.from(piecesOf(bytes, beforeLastPiece), { highWaterMark: 1 }), name);
    },
    async list() {
      const entries = await client.list();
      return entries.filter(({ isFile }) => isFile).map(({ name, size }) => ({ name, size }));
    },
    async download(name) {
      const pieces: Buffer[] = [];
      const memory = new Writable({
        write(piece, _, done) {
          pieces.push(piece);
          done();
        },
      });
      await client.downloadTo(memory, name);
      return Buffer.concat(pieces);
    },
    close: () => client.close(),
  };
}

async function signIn(login: Login): Promise<Client> {
  const { address, username, password } = login;
  const client = new Client(TIMEOUT_MS);
  client.ftp.verbose = false;
  try {
    await open(client, login);
    await client.login(username, password).catch(failAs('credentials'));
    await client.useDefaultSettings();
    if (address.directory !== '/') await client.cd(address.directory).catch(failAs('directory'));
    return client;
  } catch (error) {
    client.close();
    throw error instanceof TransportError ? error : new TransportError('unreachable');
  }
}

/** The server's own "no" means this; anything else is a broken connection. */
const failAs = (problem: 'credentials' | 'directory') => (error: unknown) => {
  throw new TransportError(error instanceof FTPError ? problem : 'unreachable');
};

async function open(client: Client, { address: { protocol, host, port }, trustedKey }: Login): Promise<void> {
  const start = async (tls: ConnectionOptions) => {
    await client.connect(host, port);
    await client.useTLS({ host, servername: /^[\d.:]+$/.test(host) ? undefined : host, ...tls });
  };
  if (protocol === 'ftp') return void (await client.connect(host, port));
  try {
    return await start({});
  } catch (error) {
    // Node's certificate errors, such as DEPTH_ZERO_SELF_SIGNED_CERT, match and lead to the key
    // check below. ECONNREFUSED doesn't, and signIn turns it into 'unreachable'.
    if (!/CERT|SIGNATURE|ISSUER|TLS/.test((error as { code?: string }).code ?? '')) throw error;
  }
  // No authority vouches for this certificate: it must be the one that the user has confirmed.
  await start({ rejectUnauthorized: false });
  const certificate = (client.ftp.socket as TLSSocket).getPeerX509Certificate();
  const key = certificate && fingerprintOf(certificate.raw);
  if (!key || key !== trustedKey) throw untrusted(key ?? '', trustedKey);
  // Connects a third time, with the confirmed certificate as its own authority, so this handshake
  // has to prove it anew. The name check is off because the matching key takes its place.
  await start({
    ca: certificate.toString(),
    allowPartialTrustChain: true,
    checkServerIdentity: () => undefined,
  } as ConnectionOptions);
}
