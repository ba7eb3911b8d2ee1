/*
 * Binds one named switch to the backup overview, showing the requested value while a save is
 * pending and the stored one otherwise.
 */
import { Switch, type SwitchProps } from '@mantine/core';
import { type InputOf, queryClient, useAction, useAnswer } from '../data/operations.ts';

/** Moves at once, and goes back with a notice if the save fails. */
export function BackupSwitch({
  name,
  disabled,
  ...props
}: SwitchProps & { name: InputOf<'set-backup-switch'>['name'] }) {
  const { data } = useAnswer('get-backup-overview', {});
  const save = useAction('set-backup-switch', {
    // Returning the promise lets the save stay pending until the refetch ends, so the switch
    // needn't flash its old value.
    onSuccess: () => queryClient.refetchQueries({ queryKey: ['get-backup-overview'] }),
  });
  return (
    <Switch
      {...props}
      disabled={disabled || !data}
      checked={save.isPending ? save.variables.value : (data?.switches[name] ?? false)}
      onChange={({ currentTarget }) => save.mutate({ name, value: currentTarget.checked })}
    />
  );
}
