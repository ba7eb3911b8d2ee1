import { useActivationFailure } from '../../agreements/activation-failures.ts';
import { notifyError } from '../../data/notifications.ts';
import { type AnswerOf, useAction } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import type { Access } from './access-fields.tsx';

type Answer = AnswerOf<'start-agenda-activation'>;

/** Activates a doctor's online agenda, and says why when the service refuses. */
export function useActivation(options: {
  doctor?: string;
  /** For a doctor of the offline agenda. */
  goOnline?: boolean;
  onAnswer?(answer: Answer): void;
}) {
  const explain = useActivationFailure();
  const { doctor, goOnline, onAnswer } = options;
  const start = useAction('start-agenda-activation', {
    ...(doctor && { doctor }),
    onSuccess(answer) {
      if (!answer.success && answer.reason !== 'agreements_required')
        notifyError(new ExplainedError(explain(answer.reason)));
      onAnswer?.(answer);
    },
  });
  return {
    isActivating: start.isPending,
    activate: ({ doctorId, code }: Access) =>
      start
        // Something that isn't a number is refused like a wrong id.
        .mutateAsync({ doctorId: Number(doctorId.trim()) || 0, code, goOnline })
        .then(({ success }) => success),
  };
}
