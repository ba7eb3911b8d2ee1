/** What a practice user may be refused, in the order in which lists show it. */
export const allPermissions = [
  'patients.profile',
  'patient.delete',
  'settings.access',
  'invoice.edit_created_at',
  'invoice.delete',
  'chat.access',
  'email.access',
  'data.exchange',
  'tasks.boards',
  'tasks.ai_instructions',
  'tasks.new_results',
] as const;

export type Permission = (typeof allPermissions)[number];

/** Refused to a new user who isn't the practice's first. */
export const defaultDeniedPermissions: readonly Permission[] = [
  'chat.access',
  'email.access',
  'data.exchange',
  'invoice.delete',
  'patient.delete',
  'tasks.boards',
  'tasks.ai_instructions',
  'tasks.new_results',
];

/** The only permissions that an administrator can be denied. */
export const adminDeniablePermissions: readonly Permission[] = ['chat.access', 'email.access'];

/** The one rule for windows, the practice server and the screens. `user` is null while the database has no users. */
export function decidePermission(
  permission: Permission | undefined,
  user: { isAdmin: boolean; deniedPermissions: readonly string[] } | null,
): boolean {
  if (!permission) return true;
  if (!user) return !adminDeniablePermissions.includes(permission);
  if (user.isAdmin && !adminDeniablePermissions.includes(permission)) return true;
  return !user.deniedPermissions.includes(permission);
}
