/**
 * The refusal codes, by owner. A feature adds its own from its manifest, by module augmentation, and gives each a
 * text in the `refusals` of its screens' manifest. A code without a text fails the type check.
 */
export interface Refusals {
  core:
    | 'Already Multi'
    | 'Database connection not found'
    | 'Database is not initialized'
    | 'Invalid doctor code'
    | 'No doctor found or code_prestataire missing'
    | 'already_stored'
    | 'cancelled'
    | 'changed_meanwhile'
    | 'database_busy'
    | 'database_damaged'
    | 'database_missing'
    | 'database_newer'
    | 'database_not_prepared'
    | 'database_read_only'
    | 'database_replaced'
    | 'disk_full'
    | 'disk_silent'
    | 'documents_disk_mismatch'
    | 'invalid_input'
    | 'invalid_token'
    | 'invalid_user_password'
    | 'missing_token'
    | 'missing_user_password'
    | 'keyring_silent'
    | 'no_doctor'
    | 'not_found'
    | 'other_database'
    | 'package_missing'
    | 'permission_denied'
    | 'restore_not_undone'
    | 'sealed_elsewhere'
    | 'server_address_missing'
    | 'server_unreachable'
    | 'site_needs_window'
    | 'target_doctor_not_on_server'
    | 'target_doctor_unauthorized'
    | 'too_large'
    | 'too_many_attempts'
    | 'unavailable'
    | 'not_in_web_demo'
    | 'unknown_operation'
    | 'writes_running';
}
export type RefusalCode = Refusals[keyof Refusals];

/** An expected "no". The screen gets its code and shows the text for it. Anything else thrown is reported as a fault. */
export class Refusal extends Error {
  constructor(
    readonly code: RefusalCode,
    readonly detail: Readonly<Record<string, unknown>> = {},
  ) {
    super(code);
    this.name = 'Refusal';
  }
}

/** The person has no account at that doctor, or no right there. */
export const accessRefusals: readonly RefusalCode[] = [
  'permission_denied',
  'missing_user_password',
  'invalid_user_password',
  'target_doctor_unauthorized',
];

/** Somebody who works for some of the doctors only is told of no failure at the others. */
export const isAccessRefusal = ({ code }: { code: string }): boolean =>
  (accessRefusals as readonly string[]).includes(code);

/**
 * Says that another doctor than the window's refused. Otherwise the window would take it for a problem of its own
 * account, and ask for a new password.
 */
export function asColleaguesRefusal(error: unknown, colleague: string): unknown {
  if (!(error instanceof Refusal)) return error;
  const isStranger = accessRefusals.includes(error.code) && error.code !== 'permission_denied';
  return new Refusal(isStranger ? 'target_doctor_unauthorized' : error.code, { ...error.detail, colleague });
}

export function refuse(code: RefusalCode, detail?: Readonly<Record<string, unknown>>): never {
  throw new Refusal(code, detail);
}

/** Whether a check refuses. Anything else that it throws is still a fault. */
export function refuses(check: () => unknown): boolean {
  try {
    check();
    return false;
  } catch (error) {
    if (error instanceof Refusal) return true;
    throw error;
  }
}
