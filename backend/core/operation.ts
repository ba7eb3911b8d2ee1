import { z } from 'zod';
import type { Language } from '#shared/languages.ts';
import type { Permission } from '#shared/permissions.ts';
import type { Database } from './database.ts';
import type { DoctorCode } from './doctor-code.ts';
import type { ChangeKind } from './events.ts';

type Method = 'GET' | 'POST' | 'PUT' | 'DELETE';

/** "GET patients/search": how a client workstation asks for it. "here": answered where the person sits. */
export type Route = `${Method} ${string}` | 'local';

/** The practice user on whose behalf a call runs; every field is empty while a database has no users. */
export interface RequestUser {
  userId: number | null;
  userName: string | null;
  userUuid: string | null;
  isAdmin: boolean;
  deniedPermissions: readonly string[];
}

/** Who asks, as the route he came by knows him. */
export interface Caller {
  window: string | null;
  address: string | null;
  doctor: DoctorCode | null;
  password: string | null;
  /** A workstation's way to the other doctors of this practice server. */
  others?: {
    doctors: DoctorCode[];
    passwordAt(doctor: DoctorCode): string | null;
    /** Refuses the call unless the workstation may reach that doctor, and the person his data. */
    authorise(doctor: DoctorCode, password: string | null): Promise<void>;
  };
}

export interface Call {
  /** The doctor whose data the call is about; a call without one is refused when it asks for him. */
  readonly doctor: DoctorCode;
  /** The same doctor, or nothing. */
  readonly doctorIfAny: DoctorCode | null;
  /** His open database. */
  readonly db: Database;
  readonly user: RequestUser | null;
  /** The window that asks, or nothing for a call of another workstation or of the back end itself. */
  readonly window: string | null;
  /** The workstation that asks over HTTP. */
  readonly address: string | null;
  readonly language: Language;
  /** The passwords by which the person may be known at a doctor, the likeliest first. None goes to a page. */
  passwordsAt(doctor: DoctorCode): string[];
  /** Asks another operation, wherever that doctor's database lies, with this call's person or another password. */
  ask<Shape extends z.ZodRawShape, Answer>(
    operation: Operation<Shape, Answer>,
    input: z.input<z.ZodObject<Shape>>,
    doctor?: DoctorCode,
    password?: string | null,
  ): Promise<Answer>;
  /** Asks every doctor of the practice at once. One who can't answer leaves the others' answers alone. */
  ofPractice<Shape extends z.ZodRawShape, Answer>(
    operation: Operation<Shape, Answer>,
    input: z.input<z.ZodObject<Shape>>,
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
  /** Anybody until the installation has users, then "settings.access". */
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
  /** The changes after which a screen that shows the answer asks again. */
  reads?: ChangeKind | readonly ChangeKind[];
  /** The work reaches other doctors too: a client workstation sends along by what it may reach those on the server. */
  others?: true;
  /** Refusals that other programs know by a status and a body of their own. */
  refusals?: Readonly<Record<string, readonly [status: number, body: object]>>;
  /** 201 where other programs know by it that something was made. */
  status?: 201;
  /** How long a client workstation waits for the answer: 30 seconds when not said. */
  seconds?: number;
  run(input: z.output<z.ZodObject<Shape>>, call: Call): Answer | Promise<Answer>;
}

export interface Operation<Shape extends z.ZodRawShape = z.ZodRawShape, Answer = unknown>
  extends Omit<Declaration<Shape, Answer>, 'input'> {
  readonly route: Route;
  readonly input: z.ZodObject<Shape>;
}

/**
 * Declares what a window or a client workstation may ask: its route, its input and its work. Dispatch, route,
 * permission check, time-out and the screens' types all follow from this one declaration.
 */
export function operation<Answer, Shape extends z.ZodRawShape = Record<never, never>>(
  route: Route,
  declaration: Declaration<Shape, Answer>,
): Operation<Shape, Answer> {
  return { ...declaration, route, input: z.object(declaration.input ?? ({} as Shape)) };
}

export type Operations = Record<string, Operation>;
