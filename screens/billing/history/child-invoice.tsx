/*
 * Shows the act that is billed as a child of an invoice, and opens a dialog to add or change it.
 * The parent's `invoice_child_id` decides between the two: null means that there is no child yet,
 * so nothing is fetched and the form starts empty. Otherwise the child is loaded first, and its
 * stored lines become both the list on screen and the starting point of the form. The form edits
 * lines locally, checks them on submit, and closes once the save has succeeded.
 */
import { Alert, Button, Group, Stack, Text, Title } from '@mantine/core';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isFilled } from '#shared/billing/act-line.ts';
import { readInvoiceData, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { Dialog, DialogCloseButton } from '../../ui/pages/dialog.tsx';
import { Answered, Failed, Loading } from '../../ui/pages/states.tsx';
import { useUnsaved } from '../../ui/pages/unsaved.ts';
import { useActLines } from '../entry/acts/act-lines.ts';
import { pointAtProblem } from '../entry/acts/act-problem.ts';
import { LineEditor } from '../entry/acts/line-editor.tsx';
import { usePricing } from '../entry/acts/reference-data.ts';
import { ActList } from './invoice-acts.tsx';

type Invoice = AnswerOf<'get-invoice'>;

/** One more act, such as a reminder fee, which is an invoice of its own and is collected with this one. */
export function ChildInvoice({ parent }: { parent: Invoice }) {
  const { t } = useTranslation();
  const childId = parent.invoice_child_id;
  // The id 0 only satisfies the type: without a child the query is disabled, so 0 is not
  // requested. While an existing child is still loading, the button below stays disabled, because
  // the form reads the child's lines just once, when it mounts.
  const child = useAnswer('get-invoice', { id: childId ?? 0 }, { enabled: childId !== null });
  const [isOpen, setOpen] = useState(false);
  const title = t('invoiceHistory.childInvoice', 'Facture liée');
  return (
    <section>
      <Group justify="space-between">
        <Title order={3}>{title}</Title>
        <Button
          variant="subtle"
          size="compact-sm"
          disabled={childId !== null && !child.data}
          onClick={() => setOpen(true)}
        >
          {childId
            ? t('invoiceHistory.editChild', 'Modifier')
            : t('invoiceHistory.addChild', 'Ajouter des frais')}
        </Button>
      </Group>
      {childId && <Answered by={child}>{({ invoice_data }) => <ActList data={invoice_data} />}</Answered>}
      {isOpen && (
        <Dialog size="wide" title={title} isChanged={false} onClose={() => setOpen(false)}>
          <ChildForm parent={parent} child={child.data} onClose={() => setOpen(false)} />
        </Dialog>
      )}
    </section>
  );
}

function ChildForm({ parent, child, onClose }: { parent: Invoice; child?: Invoice; onClose(): void }) {
  const { t } = useTranslation();
  const { pricing, error, retry } = usePricing(parent.patient_insurance);
  // Fixed at mount, as it is both the editor's starting content and the baseline for detecting
  // unsaved changes. Later renders with a newer `child` do not replace what the user is typing.
  const [before] = useState(() => readInvoiceData(child?.invoice_data)?.lines ?? []);
  const [lines, change] = useActLines(before);
  // One key for the life of the form, so a second attempt after a failed save carries the same key
  // as the first. Reopening the dialog mounts a new form with a new key.
  const [requestKey] = useState(() => crypto.randomUUID());
  const [problem, setProblem] = useState<string | null>(null);
  const editor = useRef<HTMLDivElement>(null);
  const save = useAction('add-or-update-child-invoice', {
    done: t('invoiceHistory.childSaved', 'Facture liée enregistrée.'),
    // The failure is shown inside the form instead, through `save.error`, and the dialog stays
    // open with the lines intact.
    onError: () => {},
    onSuccess: onClose,
  });
  // Both sides are compared in their written form. Unfilled lines are dropped first, so an empty
  // line waiting for input does not count as a change.
  useUnsaved(writeClassicData(lines.filter(isFilled)) !== writeClassicData(before), save.isPending);
  const submit = () => {
    const acts = lines.filter(isFilled);
    // Exactly one filled act is accepted: with zero or two the user gets the message, and with one
    // the act itself is checked, with the editor's element at hand to point at the faulty place.
    const found =
      acts.length === 1
        ? pointAtProblem(acts, editor.current)
        : t('invoiceHistory.oneChildAct', 'Une facture liée porte un seul acte.');
    // Set also when nothing was found, so that the message of an earlier attempt disappears.
    setProblem(found);
    // The loading button is not the only way in, since the line editor calls `submit` through
    // `onDone`. Without the pending check, that path could send a second save during the first.
    if (found || save.isPending) return;
    save.mutate({
      parentInvoiceId: parent.invoice_id,
      childInvoiceId: child?.invoice_id,
      data: acts[0]!,
      requestKey,
    });
  };
  if (!pricing) return error ? <Failed error={error} retry={retry} /> : <Loading />;
  // A problem found locally comes before the error of the last save, which may belong to an
  // earlier attempt.
  const failure = problem ?? (save.error && errorText(save.error));
  return (
    <Stack>
      <Text c="dimmed">
        {t(
          'invoiceHistory.childHint',
          'Un acte facturé à part, par exemple des frais de rappel. Il figure sur les rappels de cette facture.',
        )}
      </Text>
      <div ref={editor}>
        <LineEditor autoFocus detail="none" {...{ lines, change, pricing }} onDone={submit} />
      </div>
      {failure && (
        <Alert color="red" role="alert">
          {failure}
        </Alert>
      )}
      <Group justify="end" gap="sm">
        <DialogCloseButton variant="default">{t('ui.cancel', 'Annuler')}</DialogCloseButton>
        <Button loading={save.isPending} onClick={submit}>
          {t('ui.save', 'Enregistrer')}
        </Button>
      </Group>
    </Stack>
  );
}
