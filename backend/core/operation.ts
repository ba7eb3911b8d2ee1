import type { Readable } from 'node:stream';
import { z } from 'zod';
import type { Transfer } from '#desktop/file-answer.ts';
import { isSame } from '#shared/changes.ts';
import type { Language } from '#shared/languages.ts';
import type { Permission } from '#shared/permissions.ts';
import type { DoctorCode } from './data/doctor-code.ts';
import type { Database } from './database.ts';
import type { ChangeKind } from './events.ts';
import type { PathPlace } from './files/path-places.ts';
import { type Refusal, refuse } from './refusal.ts';

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export type HttpRoute = `${Method} ${string}`;

/**
 * The HTTP route, such as "GET patients/search", for what happens in a doctor's database. Two kinds have none, since
 * the window's own back end runs them: "desktop" concerns the person at this screen (dialogs, printers, scanner,
 * sign-in), "computer" what this computer does for everybody (its role, ports, lab collector).
 */
export type Route = HttpRoute | 'desktop' | 'computer';

export const isLocal = (route: Route): route is 'desktop' | 'computer' =>
  route === 'desktop' || route === 'computer';

/** Whether a call comes from the computer that runs it, and not from another workstation. */
export const isAtServer = ({ address, isAtServer = false }: Caller): boolean =>
  address === null || isAtServer;

/** The practice user on whose behalf a call runs; every field is empty while a database has no users. */
export interface RequestUser {
  userId: number | null;
  userName: string | null;
  userUuid: string | null;
  isAdmin: boolean;
  deniedPermissions: readonly string[];
}

/** The database in which a window's account was opened: the ids on its pages mean other records in any other. */
export interface AccountDatabase {
  doctor: DoctorCode;
  installId: string;
}

/** Who makes a call, as the window bridge or the HTTP server knows it. */
export interface Caller {
  window: string | null;
  address: string | null;
  /** Over HTTP: a window of this very computer, which has proved it. The address 127.0.0.1 alone proves nothing. */
  isAtServer?: boolean;
  doctor: DoctorCode | null;
  password: string | null;
  /** The password of the person himself, if the call uses another one that is remembered for its doctor. */
  typed?: string | null;
  /**
   * The AI executor that makes the call; only the back end sets it. It may call what declares `executors`, as the AI and
   * not as a person. Where the databases are, it needs no password; elsewhere the call has a remembered one.
   */
  executor?: string;
  /** The secret key of the window's sign-in. Set only when the password is a held one, never one just typed. */
  session?: string;
  /** A practice server with another database of that doctor refuses the call. */
  account?: AccountDatabase;
  /** The idempotency key of a request that creates something, the same for all its attempts. */
  key?: string;
  transfer?: Transfer;
  /** Fires when the window or workstation can no longer receive the answer. */
  signal?: AbortSignal;
  /** For a call over HTTP: the workstation's access to the other doctors of this practice server. */
  others?: {
    doctors: DoctorCode[];
    passwordAt(doctor: DoctorCode): string | null;
    /** Refuses unless both the workstation's token and the user's password are valid for that doctor. */
    authorise(doctor: DoctorCode, password: string | null): Promise<void>;
  };
}

export interface Call {
  /** The doctor of the call. Reading it refuses the call if there is none. */
  readonly doctor: DoctorCode;
  /** The same doctor, or null. */
  readonly doctorIfAny: DoctorCode | null;
  /** That doctor's open database. */
  readonly db: Database;
  readonly user: RequestUser | null;
  /** The id of the AI executor that makes the call, or null for a person. */
  readonly executor: string | null;
  /** The uploaded bytes, for an operation that declares `upload`. Read them before `run` returns. */
  readonly upload: Readable;
  /** The calling window, or null for a call from another workstation or from the back end itself. */
  readonly window: string | null;
  /** The address of the calling workstation, for a call over HTTP. */
  readonly address: string | null;
  /** Whether the person sits at the computer that holds the database. */
  readonly isAtServer: boolean;
  readonly language: Language;
  /** Fires when nobody waits for the answer any more: the window or workstation is gone. See `isStoppable`. */
  readonly signal: AbortSignal;
  /**
   * Writes what the call creates, for an operation that declares `once`. It is one transaction, which a repetition of
   * the call skips: it gets the first answer. With another input the repetition is refused as "already_stored", with
   * that answer: return all of it from `write`. Do whatever must be awaited before.
   */
  once<Answer>(write: () => Answer): Answer;
  /** The same for what an outside service creates. */
  onceOutside<Answer>(create: () => Answer | Promise<Answer>): Promise<Answer>;
  /** Returns the password with which the caller acts at a doctor. Never send it to a page. */
  passwordAt(doctor: DoctorCode): Promise<string | null>;
  /**
   * Calls another operation, wherever that doctor's database is, as this call's user or with another password. If both
   * calls are repeated with the same input, the other one creates nothing twice either. An `upload` is streamed there.
   */
  ask<Shape extends z.ZodRawShape, Answer>(
    operation: Operation<Shape, Answer>,
    input: z.input<z.ZodObject<Shape>>,
    doctor?: DoctorCode,
    password?: string | null,
    options?: { upload?: Readable },
  ): Promise<Answer>;
  /**
   * Calls an operation at every doctor of the practice in parallel. One that fails doesn't affect the others. After
   * `patienceMs`, a colleague who hasn't answered counts as unreachable: a computer that sleeps is known to be away only
   * much later.
   */
  ofPractice<Shape extends z.ZodRawShape, Answer>(
    operation: Operation<Shape, Answer>,
    input: z.input<z.ZodObject<Shape>>,
    options?: { colleaguesOnly?: boolean; patienceMs?: number },
  ): Promise<OfPractice<Answer>>;
}

export interface OfPractice<Answer> {
  answers: { doctor: DoctorCode; answer: Answer }[];
  /** The refusal's code, or "fault". */
  failed: { doctor: DoctorCode; code: string }[];
}

/** Who may call an operation. A database without users lets everybody in. */
export type Needs =
  /** A signed-in user who holds this permission. Medical data need "patients.profile". */
  | Permission
  /** Any signed-in user. */
  | 'user'
  | 'admin'
  /** Anybody until the installation has its role and users, then "settings.access". */
  | 'first-start'
  /** Any signed-in user, and a window that has no doctor open yet. */
  | 'start-page'
  /** A local operation that only asks others, each of which makes its own check. */
  | 'delegated'
  /** A window, or a workstation with the doctor's token; no password. */
  | 'token'
  /** Open to anybody, over HTTP too. */
  | 'nothing';

interface Declaration<Shape extends z.ZodRawShape, Answer> {
  input?: Shape;
  needs: Needs;
  /** AI executors may call it too. All other operations refuse them. */
  executors?: true;
  /** The kinds of change after which screens refetch the answer. */
  reads?: ChangeKind | readonly ChangeKind[];
  /**
   * The operation also reads or writes other doctors' data. A client then sends its credentials for them, and screens
   * refetch after those doctors' changes too. An import at any of them holds the call up if it writes. With "asked", it
   * writes to them by `call.ask` or `runWrite` alone, so that only the inner write waits.
   */
  others?: true | 'asked';
  /** The HTTP status and body of refusals that other programs expect in a fixed form. */
  refusals?:
    | Readonly<Record<string, readonly [status: number, body: object]>>
    | ((refusal: Refusal) => readonly [status: number, body: object] | undefined);
  /** The HTTP status of success, where other programs expect one other than 200. 204 sends no body. */
  status?: 201 | 204;
  /** The call carries a file, which `run` reads from `call.upload`. A larger one is refused as "too_large". */
  upload?: {
    maxBytes: number;
    /** Other programs may send the same content in the input. */
    isOptional?: true;
    /** The file fields of a form with several. They are joined in this order, and each size is given as "FIELDSize". */
    files?: readonly string[];
    /** The file field that a form may repeat. The files are joined, and told apart by "fileNames" and "fileSizes". */
    repeated?: string;
  };
  /**
   * The operation creates something, inside `call.once`. A repetition after a lost answer then stores nothing twice,
   * provided that the caller sends the same key.
   */
  once?: true;
  /**
   * The operation changes a stored record that somebody else may be editing. This reads the record exactly as the screens
   * get it. The caller sends the record that the user started from as `base`. If it has changed since, nothing is
   * written, and the refusal "changed_meanwhile" carries the `present` one; `useRecordEdit` merges the two. Return only
   * what the caller may read, and don't await anything in `run` before it writes.
   */
  stored?(input: z.output<z.ZodObject<Shape>>, call: Call): unknown;
  /** The input carries a whole file or document as text or list, so the usual size limits don't apply. */
  largeInput?: true;
  /** The operation only makes its answer, so it ends with `call.signal`. A workstation then gives up the request. */
  isStoppable?: true;
  /**
   * Where the input holds paths of the computer with the databases. If that is a service, its windows replace their drive
   * letters, and it checks that it reaches the disks.
   */
  paths?: readonly PathPlace[];
  /** The client's time-out. The default is 30 seconds. */
  seconds?: number;
  run(input: z.output<z.ZodObject<Shape>>, call: Call): Answer | Promise<Answer>;
}

export interface Operation<Shape extends z.ZodRawShape = z.ZodRawShape, Answer = unknown>
  extends Omit<Declaration<Shape, Answer>, 'input'> {
  readonly route: Route;
  readonly input: z.ZodObject<Shape>;
}

/**
 * What an operation with `stored` takes beside its declared input. Screens must send it, so the type demands it: null
 * replaces whatever is stored. Other programs may leave it out, and their values are written as they are.
 */
export const baseInput = {
  base: z.union([z.looseObject({}), z.array(z.unknown())]).nullish() as unknown as z.ZodType<
    object | null,
    object | null
  >,
};
export type BaseInput = typeof baseInput;

/**
 * Declares an operation that windows and client workstations can call. The dispatch, the HTTP route, the rights
 * check, the time-out and the screens' types all derive from this declaration.
 */
export function operation<Answer, Shape extends z.ZodRawShape = Record<never, never>>(
  route: Route,
  declaration: Declaration<Shape, Answer> & Required<Pick<Declaration<Shape, Answer>, 'stored'>>,
): Operation<Shape & BaseInput, Answer>;
export function operation<Answer, Shape extends z.ZodRawShape = Record<never, never>>(
  route: Route,
  declaration: Declaration<Shape, Answer>,
): Operation<Shape, Answer>;
export function operation(
  route: Route,
  { input = {}, stored, ...declaration }: Declaration<z.ZodRawShape, unknown>,
): Operation {
  const declared: Operation = { ...declaration, route, input: z.object(input) };
  return stored ? withStored(declared, stored) : declared;
}

/** Gives an operation its `stored` afterwards, for those that a function of their own declares. */
export function withStored<Answer, Shape extends z.ZodRawShape>(
  { input: declared, run, ...operation }: Operation<Shape, Answer>,
  stored: (input: z.output<z.ZodObject<Shape>>, call: Call) => unknown,
): Operation<Shape & BaseInput, Answer> {
  return {
    ...operation,
    input: z.object({ ...declared.shape, ...baseInput }),
    stored: stored as (input: object, call: Call) => unknown,
    run(given, call) {
      const { base, ...rest } = given as { base?: object | null };
      const input = rest as z.output<z.ZodObject<Shape>>;
      if (!base) return run(input, call);
      const write = (present: unknown) => {
        if (present && !isSame(present, base)) refuse('changed_meanwhile', { present });
        return run(input, call);
      };
      const present = stored(input, call);
      return present instanceof Promise ? present.then(write) : write(present);
    },
  };
}

export type Operations = Record<string, Operation>;
