import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { useAction } from '../../../data/operations.ts';

/**
 * Stores acts as a pre-invoice. Each click on a shortcut makes new lines, so the same acts after a failed attempt are
 * sent as they were before: the answer may have been lost, and they are stored already.
 */
export function useStorePreview(options: { done: string; onSuccess?(): unknown }) {
  const { mutateAsync, isPending, isError, variables } = useAction('add-invoice-preview', options);
  return {
    isPending,
    async store(patientId: number, codesCNS: CnsCodeLine[]): Promise<void> {
      const preview = { patientId, codesCNS, totalAmount: totalOf(codesCNS) };
      const isRetry = isError && withoutUuids(variables) === withoutUuids(preview);
      // A notice has told of the failure.
      await mutateAsync(isRetry ? variables : preview).catch(() => {});
    },
  };
}

const withoutUuids = (preview: object) =>
  JSON.stringify(preview, (name, value) => (name === 'uuid' ? undefined : value));
