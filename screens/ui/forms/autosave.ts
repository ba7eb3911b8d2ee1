import { useDebouncedCallback } from '@mantine/hooks';
import { useMutation } from '@tanstack/react-query';
import { useId } from 'react';
import { notifyError } from '../../data/notifications.ts';
import { useSaveBeforeClose } from '../pages/save-before-close.ts';

/**
 * Saves the last scheduled value 300 ms later, or at once when the page is left or the window closes. Saves run one
 * after the other, so an older value never overwrites a newer one. `failure` holds the props of `Failed`.
 */
export function useAutosave<Value>(save: (value: Value) => Promise<unknown>) {
  const mutation = useMutation<unknown, Error, Value>({
    mutationFn: save,
    scope: { id: useId() },
    onError: notifyError,
  });
  const schedule = useDebouncedCallback((value: Value) => mutation.mutate(value), {
    delay: 300,
    flushOnUnmount: true,
  });
  useSaveBeforeClose(async () => schedule.flush());
  const failure = mutation.isError
    ? { error: mutation.error, retry: () => mutation.mutate(mutation.variables) }
    : null;
  return { schedule, failure };
}
