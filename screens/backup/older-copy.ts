import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';

/** What an administrator must check once an older copy has taken the database's place. */
export function useOlderCopy() {
  const { doctor, user } = useInstallation();
  return useAnswer('get-older-copy', {}, { enabled: !!doctor && (user?.isAdmin ?? true) }).data || null;
}
