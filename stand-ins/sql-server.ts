import { once } from 'node:events';
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net';
import { Duplex } from 'node:stream';
import { TLSSocket } from 'node:tls';
import { serverCertificate } from './cns/certificates.ts';

export type SqlRow = Readonly<Record<string, string | null>>;

interface Options {
  user: string;
  password: string;
  database: string;
  /** Without it, the server only speaks in clear. */
  hasEncryption: boolean;
  /** Answers a SELECT, or null where it names what isn't there. */
  select(query: string): readonly SqlRow[] | null;
}

/** "stall" accepts a connection and never answers. "cut" drops it after half the rows. */
type Failure = 'stall' | 'cut';

/**
 * A Microsoft SQL Server as far as its protocol (TDS 7.4) is needed: it checks user, password and database, encrypts if
 * asked to, and answers one query.
 */
export class SqlServer {
  /** What clients have logged in with, and whether it was encrypted. */
  readonly logins: { user: string; password: string; isEncrypted: boolean }[] = [];
  readonly queries: string[] = [];
  failure: Failure | null = null;
  readonly certificate = serverCertificate();
  readonly #server: Server;
  readonly #sockets = new Set<Socket>();
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
    this.#server = createServer((socket) => {
      this.#sockets.add(socket);
      socket.on('close', () => this.#sockets.delete(socket));
      socket.on('error', () => {});
      void this.#serve(socket);
    });
  }

  async listen(): Promise<number> {
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
    return (this.#server.address() as AddressInfo).port;
  }

  close(): void {
    for (const socket of this.#sockets) socket.destroy();
    this.#server.close();
  }

  async #serve(socket: Socket): Promise<void> {
    if (this.failure === 'stall') return;
    const plain = new Messages(socket);
    const hello = await plain.next();
    if (!hello) return;
    // 2 stands for "not supported", on either side.
    const isEncrypted = this.#options.hasEncryption && encryptionIn(hello.data) !== 2;
    plain.send(preloginAnswer(isEncrypted ? 1 : 2));
    const messages = isEncrypted ? new Messages(this.#encrypt(plain)) : plain;
    const login = await messages.next();
    if (login?.type !== LOGIN) return void socket.destroy();
    const given = loginIn(login.data);
    this.logins.push({ user: given.user, password: given.password, isEncrypted });
    const { user, password, database } = this.#options;
    if (
      given.user !== user ||
      given.password !== password ||
      (given.database && given.database !== database)
    ) {
      messages.send([...errorToken(18456, `Login failed for user '${given.user}'.`), ...done(FAILED)]);
      return void socket.end();
    }
    messages.send([...loginAnswer(), ...done()]);
    for (let message = await messages.next(); message; message = await messages.next())
      if (message.type === BATCH) this.#answer(messages, socket, queryIn(message.data));
  }

  #encrypt(plain: Messages): TLSSocket {
    const { key, cert } = this.certificate;
    // From 1.3 on, the server goes on with the handshake after the client has begun to talk.
    const secure = new TLSSocket(wrapped(plain) as Socket, {
      isServer: true,
      key,
      cert,
      maxVersion: 'TLSv1.2',
    });
    secure.on('error', () => plain.stream.destroy());
    return secure;
  }

  #answer(messages: Messages, socket: Socket, query: string): void {
    // Clients begin with settings of their own.
    if (!/^\s*select\b/i.test(query) || /@@/.test(query)) return void messages.send(done());
    this.queries.push(query);
    const rows = this.#options.select(query);
    if (!rows) return void messages.send([...errorToken(208, 'Invalid object name.'), ...done(FAILED)]);
    const columns = Object.keys(rows[0] ?? { id: null });
    const cells = rows.map((row) => [0xd1, ...columns.flatMap((column) => cell(row[column] ?? null))]);
    if (this.failure === 'cut') {
      const half = cells.slice(0, Math.ceil(cells.length / 2)).flat();
      messages.send([...columnTokens(columns), ...half], false);
      return void socket.end();
    }
    messages.send([...columnTokens(columns), ...cells.flat(), ...done(COUNTED, rows.length)]);
  }
}

const [BATCH, ANSWER, LOGIN, PRELOGIN] = [0x01, 0x04, 0x10, 0x12];
const [FAILED, COUNTED] = [0x02, 0x10];
const HEADER = 8;
const PACKET = 4096;

const u16 = (value: number) => [value & 0xff, value >> 8];
const u32 = (value: number) => [...u16(value & 0xffff), ...u16(value >>> 16)];
const ucs2 = (text: string) => [...Buffer.from(text, 'utf16le')];
const shortText = (text: string) => [text.length, ...ucs2(text)];

/** Messages, which travel in packets. */
class Messages {
  readonly stream: Duplex;
  readonly #chunks: AsyncIterator<Buffer>;
  #rest = Buffer.alloc(0);

  constructor(stream: Duplex) {
    this.stream = stream;
    this.#chunks = stream.iterator({ destroyOnReturn: false }) as AsyncIterator<Buffer>;
  }

  /** What the encryption gets: its handshake travels in packets, and what follows doesn't. */
  async records(): Promise<Buffer | null> {
    if (!this.#rest.length && !(await this.#more())) return null;
    this.#isRaw ||= this.#rest[0] !== PRELOGIN;
    if (!this.#isRaw) return (await this.packet())?.subarray(HEADER) ?? null;
    const records = this.#rest;
    this.#rest = Buffer.alloc(0);
    return records;
  }
  #isRaw = false;

  async #more(): Promise<boolean> {
    const chunk = await this.#chunks.next().catch(() => ({ done: true as const, value: null }));
    if (!chunk.done) this.#rest = Buffer.concat([this.#rest, chunk.value]);
    return !chunk.done;
  }

  async packet(): Promise<Buffer | null> {
    while (this.#rest.length < HEADER || this.#rest.length < this.#rest.readUInt16BE(2))
      if (!(await this.#more())) return null;
    const packet = this.#rest.subarray(0, this.#rest.readUInt16BE(2));
    this.#rest = this.#rest.subarray(packet.length);
    return packet;
  }

  async next(): Promise<{ type: number; data: Buffer } | null> {
    const parts: Buffer[] = [];
    for (let packet = await this.packet(); packet; packet = await this.packet()) {
      parts.push(packet.subarray(HEADER));
      if (packet[1]! & 1) return { type: packet[0]!, data: Buffer.concat(parts) };
    }
    return null;
  }

  send(tokens: readonly number[], isWhole = true, type = ANSWER): void {
    const data = Buffer.from(tokens);
    const size = PACKET - HEADER;
    const count = Math.max(1, Math.ceil(data.length / size));
    for (let index = 0; index < count; index++) {
      const part = data.subarray(index * size, (index + 1) * size);
      const header = Buffer.from([
        type,
        isWhole && index === count - 1 ? 1 : 0,
        0,
        0,
        0,
        0,
        (index + 1) & 0xff,
        0,
      ]);
      header.writeUInt16BE(part.length + HEADER, 2);
      this.stream.write(Buffer.concat([header, part]));
    }
  }
}

const TLS_DATA = 0x17;

/** The first record of the handshake is one of its own kind; encrypted data are recognised by their first byte. */
const wrapped = (plain: Messages): Duplex =>
  new Duplex({
    read() {
      void plain.records().then((records) => this.push(records));
    },
    write(chunk: Buffer, _, next) {
      if (chunk[0] === TLS_DATA) plain.stream.write(chunk);
      else plain.send([...chunk], true, PRELOGIN);
      next();
    },
  });

/** The options of the greeting are listed first, with the places of their values. */
function encryptionIn(hello: Buffer): number {
  for (let at = 0; hello[at] !== 0xff && at < hello.length; at += 5)
    if (hello[at] === 1) return hello[hello.readUInt16BE(at + 1)]!;
  return 2;
}

function preloginAnswer(encryption: number): number[] {
  const version = [16, 0, 0, 0, 0, 0];
  return [0, 0, 11, 0, version.length, 1, 0, 17, 0, 1, 0xff, ...version, encryption];
}

/** The texts of a login stand behind a table of their places, counted in characters. */
function loginIn(data: Buffer) {
  const bytesAt = (place: number) => {
    const start = data.readUInt16LE(place);
    return data.subarray(start, start + data.readUInt16LE(place + 2) * 2);
  };
  const hidden = bytesAt(44).map((byte) => {
    const mixed = byte ^ 0xa5;
    return ((mixed & 0x0f) << 4) | (mixed >> 4);
  });
  return {
    user: bytesAt(40).toString('utf16le'),
    password: Buffer.from(hidden).toString('utf16le'),
    database: bytesAt(68).toString('utf16le'),
  };
}

function loginAnswer(): number[] {
  const body = [1, 0x74, 0, 0, 4, ...shortText('Stand-in'), 16, 0, 0, 0];
  return [0xad, ...u16(body.length), ...body];
}

function errorToken(number: number, message: string): number[] {
  const body = [
    ...[...u32(number), 1, 14],
    ...[...u16(message.length), ...ucs2(message)],
    ...[...shortText('stand-in'), ...shortText(''), ...u32(1)],
  ];
  return [0xaa, ...u16(body.length), ...body];
}

const done = (status = 0, count = 0): number[] => [
  0xfd,
  ...u16(status),
  ...u16(0xc1),
  ...u32(count),
  ...u32(0),
];

/** Behind the headers of a batch stands its text. */
const queryIn = (data: Buffer): string => data.subarray(data.readUInt32LE(0)).toString('utf16le');

const MOST_BYTES = 8000;
const collation = [0x09, 0x04, 0xd0, 0x00, 0x34];

const columnTokens = (columns: readonly string[]): number[] => [
  0x81,
  ...u16(columns.length),
  ...columns.flatMap((name) => [
    ...u32(0),
    ...u16(1),
    0xe7,
    ...u16(MOST_BYTES),
    ...collation,
    ...shortText(name),
  ]),
];

const cell = (value: string | null): number[] =>
  value === null ? [0xff, 0xff] : [...u16(value.length * 2), ...ucs2(value)];
