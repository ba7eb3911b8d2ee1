import { Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { type Text as ScreenText, text } from '../../data/text.ts';
import { SheetDialog } from '../sheet-dialog.tsx';
import { MemoEmailButton } from './memo-email-button.tsx';

interface Props {
  patientId: number;
  memoId: number;
  level: 1 | 2 | 3;
  onClose(): void;
}

const papers = { 1: 'rappel1', 2: 'rappel2', 3: 'tribunal' } as const;
export const reminderTitles: Record<1 | 2 | 3, ScreenText> = {
  1: text('healthNet.reminder.first', '1er rappel'),
  2: text('healthNet.reminder.second', '2e rappel'),
  3: text('healthNet.reminder.court', 'Requête au tribunal'),
};

/** A reminder to a patient, or the request to the court. Printing or mailing it notes the day. */
export function ReminderDialog({ patientId, memoId, level, onClose }: Props) {
  const { t } = useTranslation();
  const { data } = useAnswer('get-healthnet-patient', { patientId });
  const memo = data?.memos.find(({ id }) => id === memoId);
  const sheet = useAnswer('get-printed-healthnet-memo', { id: memoId, paper: papers[level] });
  const mark = useAction('mark-healthnet-dunning');
  const sentOn = memo && { 1: memo.rappel1At, 2: memo.rappel2At, 3: memo.tribunalAt }[level];
  // The letter has left by now. If that can't be noted, the action says so, and the dialog stays open.
  const markSent = () =>
    sentOn ? onClose() : mark.mutate({ ids: [memoId], step: level }, { onSuccess: onClose });
  const title = t(reminderTitles[level].key, reminderTitles[level].french);
  return (
    <SheetDialog
      title={`${title} · ${t('healthNet.memo.number', 'Mémoire n° {{number}}', { number: memo?.number ?? '' })}`}
      by={sheet}
      head={
        sentOn && (
          <Text mb="md">
            {t('healthNet.reminder.sentOn', 'Déjà envoyé le {{date}}', {
              date: printedDay(sentOn.slice(0, 10)),
            })}
          </Text>
        )
      }
      onPrinted={markSent}
      onClose={onClose}
    >
      {memo && level < 3 && (
        <MemoEmailButton memo={memo} letter={level === 1 ? 'rappel1' : 'rappel2'} onSent={markSent} />
      )}
    </SheetDialog>
  );
}
