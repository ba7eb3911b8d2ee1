/*
 * Lets the user change the acts of a stored document in a dialog and hands the result to `onSave`.
 * The stored acts seed an editable list, from which the filled lines, the new total and the
 * unsaved-changes check are derived on each render. The editor appears once the pricing has
 * loaded. Saving, from the button or from the editor's `onDone`, goes through one `submit`, which
 * first looks for an act that can't be billed.
 */
import { Alert, Button, Flex, Group, Stack, Text } from '@mantine/core';
import { type ComponentProps, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, isFilled, totalOf } from '#shared/billing/act-line.ts';
import { writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import type { Cents } from '#shared/money.ts';
import { Dialog, DialogCloseButton } from '../../../ui/pages/dialog.tsx';
import { Failed, Loading } from '../../../ui/pages/states.tsx';
import { shownAmount } from '../../history/amounts.ts';
import { useActLines } from './act-lines.ts';
import { pointAtProblem } from './act-problem.ts';
import { LineEditor } from './line-editor.tsx';
import { usePricing } from './reference-data.ts';

interface Props extends Pick<ComponentProps<typeof LineEditor>, 'detail' | 'shortcuts'> {
  /** The patient's, on which the prices depend. */
  insurance: string | null;
  stored: readonly CnsCodeLine[];
  /** What the paper says that its acts cost, if that can be another amount than theirs. */
  total?: Cents;
  isSaving: boolean;
  /** Why they couldn't be saved. */
  failure: string | null | undefined;
  /**
   * Gets filled lines only, and at least one.
   */
  onSave(acts: CnsCodeLine[]): void;
  onClose(): void;
}

/** Corrects the acts of an invoice or an estimate that is written already. */
export function EditActsDialog(props: Props) {
  const { insurance, stored, isSaving, onSave, onClose, detail, shortcuts } = props;
  const { t } = useTranslation();
  const { pricing, error, retry, isRetrying } = usePricing(insurance);
  // A snapshot from opening, so that new `stored` props while the dialog is open don't shift what
  // counts as a change.
  const [before] = useState(stored);
  // An explicit total wins, even zero. With 50 € on paper and acts that add up to 48 €, the
  // warning shows both amounts, and "instead of 50 €" stands beside the new total until the acts
  // reach 50 €.
  const storedTotal = props.total ?? totalOf(before);
  const [lines, change] = useActLines(before);
  // Drops the blank line that `useActLines` keeps at the end, which must be neither checked nor
  // saved.
  const acts = lines.filter(isFilled);
  const editor = useRef<HTMLDivElement>(null);
  const [problem, setProblem] = useState<string | null>(null);
  // The editor can call this while the button is disabled or loading, so the checks for an empty
  // list and a running save are repeated here. The search reads `aria-invalid` from the drawn
  // fields, hence the ref to the editor's wrapper.
  const submit = () => {
    const found = pointAtProblem(acts, editor.current);
    setProblem(found);
    if (!found && acts.length && !isSaving) onSave(acts);
  };
  // The problem found here hides the caller's failure. Typing in the editor clears the former, and
  // the latter shows again if it is still set.
  const failure = problem ?? props.failure;
  const total = totalOf(acts);
  return (
    <Dialog
      isChanged={writeClassicData(acts) !== writeClassicData(before)}
      isBusy={isSaving}
      onClose={onClose}
      size="sheet"
      title={t('invoiceHistory.editActs', 'Modifier les actes')}
    >
      <Stack>
        {storedTotal !== totalOf(before) && (
          <Alert color="orange">
            {t(
              'invoiceHistory.editCodesTotalMismatch',
              'La facture porte {{stored}} €, ses actes font {{lines}} €. En enregistrant, le total devient celui des actes.',
              { stored: shownAmount(storedTotal), lines: shownAmount(totalOf(before)) },
            )}
          </Alert>
        )}
        {pricing ? (
          <Flex ref={editor} h="20rem" onInput={() => setProblem(null)}>
            <LineEditor autoFocus {...{ lines, change, pricing, detail, shortcuts }} onDone={submit} />
          </Flex>
        ) : error ? (
          <Failed error={error} retry={retry} retrying={isRetrying} />
        ) : (
          <Loading />
        )}
        {failure && (
          <Alert color="red" role="alert">
            {failure}
          </Alert>
        )}
        <Group justify="end">
          <Text flex={1} fw={600}>
            {t('invoiceHistory.newTotal', 'Total {{total}} €', { total: shownAmount(total) })}
            {total !== storedTotal && (
              <Text span c="dimmed">
                {' '}
                {t('invoiceHistory.oldTotal', 'au lieu de {{total}} €', { total: shownAmount(storedTotal) })}
              </Text>
            )}
          </Text>
          <DialogCloseButton variant="default">{t('ui.cancel', 'Annuler')}</DialogCloseButton>
          <Button loading={isSaving} disabled={!pricing || !acts.length} onClick={submit}>
            {t('ui.save', 'Enregistrer')}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
