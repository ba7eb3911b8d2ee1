import { Alert, Button, Flex, Group, Stack, Text } from '@mantine/core';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, isFilled, totalOf } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { useAction } from '../../data/operations.ts';
import { Dialog, DialogCloseButton } from '../../ui/dialog.tsx';
import { Failed, Loading } from '../../ui/states.tsx';
import { useActLines } from '../entry/acts/act-lines.ts';
import { pointAtProblem } from '../entry/acts/act-problem.ts';
import { LineEditor } from '../entry/acts/line-editor.tsx';
import { usePricing } from '../entry/acts/reference-data.ts';
import { shownAmount } from '../history/amounts.ts';

interface Props {
  id: number;
  insurance: string | null;
  stored: readonly CnsCodeLine[];
  onClose(): void;
}

export function EstimateActsModal({ id, insurance, stored, onClose }: Props) {
  const { t } = useTranslation();
  const { pricing, error, retry } = usePricing(insurance);
  const [lines, change] = useActLines(stored);
  const acts = lines.filter(isFilled);
  const editor = useRef<HTMLDivElement>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const save = useAction('update-estimation-codes', {
    onSuccess: ({ changes }) => {
      if (!changes) return setProblem(t('invoiceDevisPage.deleted', 'Ce devis est supprimé.'));
      onClose();
    },
  });
  const submit = () => {
    const found = pointAtProblem(acts, editor.current);
    setProblem(found);
    if (!found && acts.length) save.mutate({ id, codes: acts });
  };
  return (
    <Dialog
      isChanged={writeClassicData(acts) !== writeClassicData(stored)}
      isBusy={save.isPending}
      onClose={onClose}
      size="sheet"
      title={t('invoiceHistory.editActs', 'Modifier les actes')}
    >
      <Stack>
        {pricing ? (
          <Flex ref={editor} h="20rem" onInput={() => setProblem(null)}>
            <LineEditor autoFocus detail="teeth" {...{ lines, change, pricing }} onDone={submit} />
          </Flex>
        ) : error ? (
          <Failed error={error} retry={retry} />
        ) : (
          <Loading />
        )}
        {problem && (
          <Alert color="red" role="alert">
            {problem}
          </Alert>
        )}
        <Group justify="end">
          <Text flex={1} fw={600}>
            {t('invoiceHistory.newTotal', 'Total {{total}} €', { total: shownAmount(totalOf(acts)) })}
          </Text>
          <DialogCloseButton variant="default">{t('ui.cancel', 'Annuler')}</DialogCloseButton>
          <Button loading={save.isPending} disabled={!acts.length} onClick={submit}>
            {t('ui.save', 'Enregistrer')}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
