import { decidePermission, type Permission } from '#shared/permissions.ts';
import type { Call } from '../operation.ts';
import { refuse } from '../refusal.ts';

/** For a right that depends on the input, or that an operation needs beside the one it declares. */
export function requirePermission({ user }: Pick<Call, 'user'>, permission: Permission): void {
  if (!decidePermission(permission, user)) refuse('permission_denied', { requiredPermission: permission });
}
