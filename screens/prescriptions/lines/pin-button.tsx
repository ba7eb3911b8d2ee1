/*
 * Renders a small pin toggle for one medicine's instructions. The stored suggestion is read first
 * and compared with what the line holds, which decides the icon, the label and the request a click
 * sends. After a successful request the suggestion is read again, so the icon follows the stored
 * state and not a local flag.
 */
import { ActionIcon } from '@mantine/core';
import { IconPin, IconPinFilled } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';

interface Props {
  medicationId: number;
  drugName: string;
  instructions: string;
}

/** Makes a line's instructions the ones that its medicine always proposes. */
export function PinnedInstructionButton({ medicationId: id, drugName: drug, instructions }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  const suggestion = useAnswer('get-suggested-instruction', { id }, { staleTime: 0 });
  // Blank instructions become an empty string, which can be pinned too: then nothing is proposed.
  // Other text keeps its outer spaces, so the comparison below is exact.
  const current = instructions.trim() && instructions;
  const isOn = suggestion.data?.pinned && suggestion.data.instructions === current;
  const toggle = useMutation({
    async mutationFn() {
      const { success } = await (isOn
        ? request('clear-default-instruction', { id })
        : request('set-default-instruction', { id, instructions: current }));
      if (!success)
        throw new ExplainedError(
          t('defaultInstructionPin.unknown', 'Ce médicament n’est plus dans la liste.'),
        );
      // Awaited, so that the mutation stays pending, and further clicks do nothing, until the new
      // state is known. In this run `isOn` still holds the state before the click, which the
      // notices below rely on.
      await suggestion.refetch();
      if (isOn)
        return t('defaultInstructionPin.cleared', '{{drug}} n’a plus de posologie épinglée.', { drug });
      return current
        ? t('defaultInstructionPin.saved', 'Cette posologie sera proposée pour {{drug}}.', { drug })
        : t('defaultInstructionPin.savedEmpty', 'Aucune posologie ne sera proposée pour {{drug}}.', { drug });
    },
    onSuccess: (notice) => notifySuccess(notice),
    onError: (error) => notifyError(error),
  });
  // Until the first answer, neither icon would be certain.
  if (suggestion.isPending) return null;
  const offLabel = current
    ? t('defaultInstructionPin.remember', 'Toujours proposer cette posologie')
    : t('defaultInstructionPin.rememberEmpty', 'Ne jamais proposer de posologie');
  const label = isOn ? t('defaultInstructionPin.forget', 'Oublier la posologie épinglée') : offLabel;
  // Preventing the default on mouse down leaves the focus where it was; the click still comes
  // through.
  return (
    <ActionIcon
      size="sm"
      title={label}
      aria-label={label}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => toggle.isPending || toggle.mutate()}
    >
      {isOn ? <IconPinFilled size={14} /> : <IconPin size={14} />}
    </ActionIcon>
  );
}
