import koffi from 'koffi';

/** A failed call. Its message is what the card's maker documents, such as "CKR_PIN_INCORRECT". */
export class CardError extends Error {
  constructor(readonly result: number) {
    super(results[result] ?? `CKR 0x${result.toString(16)}`);
  }
}

const results: Record<number, string> = {
  48: 'CKR_DEVICE_ERROR',
  50: 'CKR_DEVICE_REMOVED',
  112: 'CKR_MECHANISM_INVALID',
  160: 'CKR_PIN_INCORRECT',
  161: 'CKR_PIN_INVALID',
  162: 'CKR_PIN_LEN_RANGE',
  164: 'CKR_PIN_LOCKED',
  224: 'CKR_TOKEN_NOT_PRESENT',
  225: 'CKR_TOKEN_NOT_RECOGNIZED',
  401: 'CKR_CRYPTOKI_ALREADY_INITIALIZED',
};

/** The positions in the library's function list, which the standard fixes. */
const functions = {
  C_Initialize: 0,
  C_Finalize: 1,
  C_GetSlotList: 4,
  C_OpenSession: 12,
  C_CloseSession: 13,
  C_Login: 18,
  C_Logout: 19,
  C_GetAttributeValue: 24,
  C_FindObjectsInit: 26,
  C_FindObjects: 27,
  C_FindObjectsFinal: 28,
  C_SignInit: 42,
  C_Sign: 43,
};

const SERIAL_SESSION = 4;
const CARD_HOLDER = 1;
const MOST_OBJECTS = 32;
const UNAVAILABLE = 0xffffffff;

export const CERTIFICATE = 1;
export const PRIVATE_KEY = 3;
export const attribute = { class: 0x0, value: 0x11, label: 0x3, id: 0x102 };
const SHA256_RSA = 0x40;
const RSA = 0x1;
/** What RSA signs in place of a SHA-256 digest, in front of the digest itself. */
const SHA256_PREFIX = Buffer.from('3031300d060960864801650304020105000420', 'hex');

type Attribute = readonly [type: number, value: Buffer];

// On Windows the library's numbers have 4 bytes, and its structures no gaps.
const isWindows = process.platform === 'win32';
const LONG = koffi.sizeof('ulong');
const POINTER = 8;

export function long(value = 0): Buffer {
  const bytes = Buffer.alloc(LONG);
  if (LONG === 4) bytes.writeUInt32LE(value);
  else bytes.writeBigUInt64LE(BigInt(value));
  return bytes;
}

const longAt = (bytes: Buffer, index = 0): number =>
  LONG === 4 ? bytes.readUInt32LE(index * LONG) : Number(bytes.readBigUInt64LE(index * LONG));

/** A mechanism and an attribute have the same shape: a type, a pointer to the value, and its length. */
const described = (type: number, value: Buffer | null): Buffer => {
  const pointer = Buffer.alloc(POINTER);
  if (value?.length) pointer.writeBigUInt64LE(koffi.address(value));
  return Buffer.concat([long(type), pointer, long(value?.length ?? 0)]);
};

/** A smart card reader's PKCS#11 library. Its calls block, and it may crash: use it in a process of its own. */
export class CardLibrary {
  readonly #list: bigint;

  constructor(path: string) {
    const list = Buffer.alloc(POINTER);
    const result = koffi.load(path).func('C_GetFunctionList', 'ulong', ['void *'])(list);
    if (result !== 0) throw new CardError(Number(result));
    this.#list = list.readBigUInt64LE();
    this.#call('C_Initialize', null);
  }

  close(): void {
    this.#end('C_Finalize', null);
  }

  /** The readers that hold a card. */
  slots(): number[] {
    const count = long();
    this.#call('C_GetSlotList', 1, null, count);
    const slots = Buffer.alloc(LONG * Math.max(1, longAt(count)));
    this.#call('C_GetSlotList', 1, slots, count);
    return Array.from({ length: longAt(count) }, (_, index) => longAt(slots, index));
  }

  inSession<Result>(slot: number, use: (session: number) => Result): Result {
    const session = long();
    this.#call('C_OpenSession', slot, SERIAL_SESSION, null, null, session);
    try {
      return use(longAt(session));
    } finally {
      this.#end('C_CloseSession', longAt(session));
    }
  }

  /** Logs the card's holder out again: an open card would sign for any PIN. */
  loggedIn<Result>(session: number, pin: string, use: () => Result): Result {
    const secret = Buffer.from(pin);
    this.#call('C_Login', session, CARD_HOLDER, secret, secret.length);
    secret.fill(0);
    try {
      return use();
    } finally {
      this.#end('C_Logout', session);
    }
  }

  find(session: number, template: readonly Attribute[]): number[] {
    const wanted = Buffer.concat(template.map(([type, value]) => described(type, value)));
    this.#call('C_FindObjectsInit', session, wanted, template.length);
    try {
      const [objects, count] = [Buffer.alloc(LONG * MOST_OBJECTS), long()];
      this.#call('C_FindObjects', session, objects, MOST_OBJECTS, count);
      return Array.from({ length: longAt(count) }, (_, index) => longAt(objects, index));
    } finally {
      this.#end('C_FindObjectsFinal', session);
    }
  }

  read(session: number, object: number, type: number): Buffer {
    const asked = described(type, null);
    this.#call('C_GetAttributeValue', session, object, asked, 1);
    const length = longAt(asked.subarray(LONG + POINTER));
    if (length >= UNAVAILABLE) return Buffer.alloc(0);
    const value = Buffer.alloc(length);
    this.#call('C_GetAttributeValue', session, object, described(type, value), 1);
    return value;
  }

  /** RSA with SHA-256. Cards that don't hash get the digest. */
  sign(session: number, key: number, data: Buffer, digest: Buffer): Buffer {
    try {
      return this.#sign(session, key, SHA256_RSA, data);
    } catch (error) {
      if (!(error instanceof CardError && error.message === 'CKR_MECHANISM_INVALID')) throw error;
      return this.#sign(session, key, RSA, Buffer.concat([SHA256_PREFIX, digest]));
    }
  }

  #sign(session: number, key: number, mechanism: number, data: Buffer): Buffer {
    this.#call('C_SignInit', session, described(mechanism, null), key);
    const [signature, length] = [Buffer.alloc(1024), long(1024)];
    this.#call('C_Sign', session, data, data.length, signature, length);
    return signature.subarray(0, longAt(length));
  }

  /** Pulling the card out has ended everything already, and the reason of the first failure counts. */
  #end(name: keyof typeof functions, ...input: (number | null)[]): void {
    try {
      this.#call(name, ...input);
    } catch (error) {
      if (!(error instanceof CardError)) throw error;
    }
  }

  #call(name: keyof typeof functions, ...input: (number | Buffer | null)[]): void {
    const first = isWindows ? 2 : POINTER;
    const target = koffi.decode(this.#list, first + POINTER * functions[name], 'void *');
    const prototype = koffi.proto(
      'ulong',
      input.map((each) => (typeof each === 'number' ? 'ulong' : 'void *')),
    );
    const result = Number(koffi.call(target, prototype, ...input));
    const isOpenAlready = name === 'C_Initialize' && results[result] === 'CKR_CRYPTOKI_ALREADY_INITIALIZED';
    if (result !== 0 && !isOpenAlready) throw new CardError(result);
  }
}
