/*
 * Runs an SFTP server inside this process, on a port that the system picks, and maps each login to
 * a folder on disk. A connection signs in by password, and each SFTP session it opens is then
 * answered request by request with synchronous file calls. Planned failures wait in one queue that
 * all connections share, and each upload that is opened takes the next one. Closing hangs up the
 * clients first.
 */
import { createHash, generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import {
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readSync,
  statSync,
  writeSync,
} from 'node:fs';
import type { AddressInfo } from 'node:net';
import { basename, join } from 'node:path';
import ssh2, { type Attributes, type Connection, type SFTPWrapper } from 'ssh2';

const { OPEN_MODE, STATUS_CODE } = ssh2.utils.sftp;

interface Options {
  /** The folder of somebody who signs in, or null to refuse him. */
  folderOf(username: string, password: string): string | null;
  /** Runs when a client has left. */
  onClosed?(folder: string): void;
}

/**
 * What happens to the next upload: it isn't taken, or there is no answer, or the connection breaks, after so many bytes
 * or once all is there.
 */
type Failure = { kind: 'refuse' | 'stall' | 'cut'; afterBytes?: number };

/** Offers folders over SFTP. */
export async function startSftp({ folderOf, onClosed }: Options) {
  const hostKey = newHostKey();
  // First in, first out across all clients: with two uploads at once, the one whose OPEN arrives
  // first gets the first failure.
  const failures: Failure[] = [];
  const connections = new Set<Connection>();
  const server = new ssh2.Server({ hostKeys: [hostKey] }, (connection) => {
    // Stays empty until a password is accepted, so the close handler reports only clients who had
    // signed in.
    let folder = '';
    connections.add(connection);
    // An 'error' event without a listener would be thrown and could end the whole process, for
    // instance when a client resets the connection.
    connection.on('error', () => {});
    connection.on('close', () => {
      connections.delete(connection);
      if (folder) onClosed?.(folder);
    });
    connection.on('authentication', (attempt) => {
      // The list tells the client which method is worth trying. Many clients first ask with "none"
      // just to learn this.
      if (attempt.method !== 'password') return attempt.reject(['password']);
      folder = folderOf(attempt.username, attempt.password) ?? '';
      if (!folder) return attempt.reject(['password']);
      // Made before the login is accepted, because listing or writing into a missing folder would
      // throw.
      mkdirSync(folder, { recursive: true });
      attempt.accept();
    });
    connection.on('ready', () => {
      // The package's types lack it.
      (connection as Connection & { setNoDelay(isOn: boolean): void }).setNoDelay(true);
      // Each session gets handle tables of its own from `serve`, but the callback for a cut ends
      // the whole connection.
      connection.on('session', (accept) =>
        accept().on('sftp', (accept) => serve(accept(), folder, failures, () => connection.end())),
      );
    });
  });
  // Port 0 lets the system choose a free one, so the real number can be read only after
  // 'listening'.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const hangUp = () => {
    for (const connection of connections) connection.end();
  };
  return {
    port,
    address: `sftp://127.0.0.1:${port}/`,
    /** As `ssh-keygen -l` prints it. */
    key: fingerprintOf(hostKey),
    next: (failure: Failure) => void failures.push(failure),
    hangUp,
    async close() {
      // The server emits 'close' only when its connections have ended, so without hanging up first
      // the wait below could last as long as a client stays.
      hangUp();
      server.close();
      await once(server, 'close');
    },
  };
}

export const newHostKey = (): string =>
  generateKeyPairSync('rsa', { modulusLength: 2048 })
    .privateKey.export({ type: 'pkcs1', format: 'pem' })
    .toString();

/**
 * Hashes the public key in SSH wire form, not the PEM text. The 32 bytes of SHA-256 make 44 base64
 * characters, of which the last is the "=" that gets stripped.
 */
function fingerprintOf(hostKey: string): string {
  const parsed = ssh2.utils.parseKey(hostKey);
  if (parsed instanceof Error) throw parsed;
  const digest = createHash('sha256').update(parsed.getPublicSSH()).digest('base64');
  return `SHA256:${digest.replace(/=+$/, '')}`;
}

/**
 * Answers one session's requests. An open file's handle is its descriptor number in four bytes, so
 * READ, WRITE and FSTAT can use it directly. A request that goes unanswered is how a stall looks
 * to the client.
 */
function serve(sftp: SFTPWrapper, folder: string, failures: Failure[], cut: () => void): void {
  // Keyed by file descriptor. `written` counts the bytes stored, not the position in the file.
  const files = new Map<number, { failure?: Failure; written: number }>();
  const listed = new Set<number>();
  // Directory handles count up from here to stay apart from the low numbers that file descriptors
  // normally get. They are never reused, so `listed` can remember them.
  let directories = 1000;
  // The offered tree is flat: "/in/report.pdf" and "/report.pdf" both mean report.pdf directly in
  // the folder.
  const at = (path: string) => join(folder, basename(path));
  const handleOf = (number: number) => {
    const handle = Buffer.alloc(4);
    handle.writeUInt32BE(number);
    return handle;
  };
  const attributes = (path: string) => attributesOf(statSync(path));
  const status = (id: number, code = STATUS_CODE.OK) => sftp.status(id, code);
  /** Whether the failure that is planned for this upload comes now. */
  const fails = (file: { failure?: Failure; written: number }, isEnd: boolean): boolean => {
    // A failure with `afterBytes` can come only during a WRITE, and one without it only at CLOSE.
    // With `afterBytes` 10 and two writes of 6 bytes, the first leaves 6 stored and is answered;
    // the second stores 4, reaches 10 and fails.
    const { failure } = file;
    if (
      !failure ||
      (isEnd ? failure.afterBytes !== undefined : file.written < (failure.afterBytes ?? Infinity))
    )
      return false;
    // A stall needs no action here: the caller sees true and leaves out its answer. A refusal was
    // already dealt with at OPEN.
    if (failure.kind === 'cut') cut();
    return true;
  };

  sftp.on('REALPATH', (id, path) =>
    sftp.name(id, [{ filename: path === '.' ? '/' : path, longname: '', attrs: {} as Attributes }]),
  );
  sftp.on('OPENDIR', (id) => sftp.handle(id, handleOf(directories++)));
  // Clients repeat READDIR until they get EOF. The first call returns all names at once and the
  // second ends the listing; an empty folder ends it straight away.
  sftp.on('READDIR', (id, handle) => {
    const number = handle.readUInt32BE();
    if (listed.has(number)) return status(id, STATUS_CODE.EOF);
    listed.add(number);
    const names = readdirSync(folder);
    if (!names.length) return status(id, STATUS_CODE.EOF);
    sftp.name(
      id,
      names.map((filename) => ({ filename, longname: filename, attrs: attributes(at(filename)) })),
    );
  });
  sftp.on('OPEN', (id, path, flags) => {
    const isUpload = (flags & OPEN_MODE.WRITE) !== 0;
    if (!isUpload && !existsSync(at(path))) return status(id, STATUS_CODE.NO_SUCH_FILE);
    // Only uploads take from the queue, so a download in between doesn't use up a planned failure.
    // This comes before the file is opened, so a refused upload neither creates nor empties it.
    const failure = isUpload ? failures.shift() : undefined;
    if (failure?.kind === 'refuse') return status(id, STATUS_CODE.PERMISSION_DENIED);
    const file = openSync(at(path), isUpload ? 'w' : 'r');
    files.set(file, { failure, written: 0 });
    sftp.handle(id, handleOf(file));
  });
  sftp.on('WRITE', (id, handle, offset, data) => {
    const number = handle.readUInt32BE();
    const file = files.get(number)!;
    // Stores only what fits before the planned break: with `afterBytes` 10 and 6 bytes stored, a
    // piece of 6 is trimmed to 4. Writes that arrive after a stall find no room and store nothing.
    const room =
      file.failure?.afterBytes === undefined ? data.length : file.failure.afterBytes - file.written;
    const piece = data.subarray(0, Math.max(0, room));
    if (piece.length) writeSync(number, piece, 0, piece.length, offset);
    file.written += piece.length;
    if (!fails(file, false)) status(id);
  });
  sftp.on('READ', (id, handle, offset, length) => {
    // A reply may be shorter than asked, and the client then asks for the rest. Reading zero bytes
    // means the offset is at or past the end.
    const piece = Buffer.alloc(Math.min(length, 32_000));
    const read = readSync(handle.readUInt32BE(), piece, 0, piece.length, offset);
    if (read) sftp.data(id, piece.subarray(0, read));
    else status(id, STATUS_CODE.EOF);
  });
  sftp.on('FSTAT', (id, handle) => sftp.attrs(id, attributesOf(fstatSync(handle.readUInt32BE()))));
  for (const request of ['STAT', 'LSTAT'] as const) {
    sftp.on(request, (id: number, path: string) => {
      if (path !== '/' && !existsSync(at(path))) return status(id, STATUS_CODE.NO_SUCH_FILE);
      sftp.attrs(id, attributes(path === '/' ? folder : at(path)));
    });
  }
  sftp.on('CLOSE', (id, handle) => {
    const number = handle.readUInt32BE();
    const file = files.get(number);
    // Directory handles aren't in `files`, so their CLOSE is just answered. Descriptors are closed
    // even if a failure follows, and what was written stays on disk.
    if (file) closeSync(number);
    files.delete(number);
    if (!file || !fails(file, true)) status(id);
  });
}

/**
 * SFTP carries times in whole seconds, whereas Node gives milliseconds with fractions. `Number` is
 * there because the type of `statSync` also admits bigint.
 */
const attributesOf = ({
  mode,
  size,
  atimeMs,
  mtimeMs,
}: ReturnType<typeof statSync> & object): Attributes => ({
  mode: Number(mode),
  size: Number(size),
  uid: 0,
  gid: 0,
  atime: Math.floor(Number(atimeMs) / 1000),
  mtime: Math.floor(Number(mtimeMs) / 1000),
});
