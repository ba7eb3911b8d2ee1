/*
 * Shows the records of one person in a dialog, so that a user can tell who he is. Two entry points
 * load from different sources, the export or the patients kept here, and bring their answers into
 * the shape of `ShownRecord`. `Records` then draws both the same way, with `InvoiceLine` for
 * entries that carry an invoice.
 */
import { Divider, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { shownAmount } from '../billing/history/amounts.ts';
import { type AnswerOf, useAnswer } from '../data/operations.ts';
import { withReadableMeasures } from '../ui/measures-line.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered, Empty, type QueryState } from '../ui/pages/states.tsx';

interface Props {
  id: number;
  name: string;
  onClose(): void;
}

/**
 * Taken from the answer of the operation, so a change of its shape shows up here when types are
 * checked.
 */
type Invoice = NonNullable<AnswerOf<'get-import-person-records'>[0]['invoice']>;
interface ShownRecord {
  at: string;
  text: string;
  invoice?: Invoice;
}

/** What the export has of a person. */
export const PersonRecordsDialog = ({ id, ...props }: Props) => (
  <Records {...props} records={useAnswer('get-import-person-records', { id })} />
);

/** What a patient has here, as far as it helps to tell who he is. */
export function PatientRecordsDialog({ id, ...props }: Props) {
  // Calls a hook inside `map`, which holds because the list is fixed: the same two queries run in
  // the same order in each render.
  const [visits, prescriptions] = (['consultations', 'prescriptions'] as const).map((category) =>
    useAnswer('get-patient-usage-details', { id, category }),
  );
  // Stays undefined until both answers are there, so a list with only one of the two categories is
  // not shown.
  const both = visits!.data && prescriptions!.data && [...visits!.data, ...prescriptions!.data];
  // Newest first. The days are compared as text, which gives the order in time as long as they are
  // written year first: 2024-03-05 comes before 2023-12-31. Title and text are joined by a line
  // break, which `pre-wrap` in `Records` keeps visible.
  const records = both
    ?.map(({ date, title, text }) => ({ at: date ?? '', text: [title, text].filter(Boolean).join('\n') }))
    .sort((one, other) => other.at.localeCompare(one.at));
  return <Records {...props} records={{ ...visits!, data: records }} />;
}

function Records({ name, records, onClose }: Omit<Props, 'id'> & { records: QueryState<ShownRecord[]> }) {
  const { t } = useTranslation();
  return (
    <Dialog size="form" title={name} onClose={onClose} closeOnClickOutside>
      <Answered by={records} empty={<Empty>{t('imports.nothingFound', 'Rien trouvé.')}</Empty>}>
        {(all) => (
          <Stack mah="65vh" style={{ overflowY: 'auto' }}>
            {all.map(({ at, text, invoice }, index) => (
              <div key={index}>
                {index > 0 && <Divider mb="md" />}
                <Text c="dimmed">{printedDay(at)}</Text>
                {invoice ? (
                  <InvoiceLine of={invoice} />
                ) : (
                  <Text style={{ whiteSpace: 'pre-wrap' }}>{withReadableMeasures(text, t)}</Text>
                )}
              </div>
            ))}
          </Stack>
        )}
      </Answered>
    </Dialog>
  );
}

function InvoiceLine({ of: { number, total, kind, paidAt, reminders } }: { of: Invoice }) {
  const { t } = useTranslation();
  // Must have a name for each kind an invoice can be of. An unpaid accident invoice with two
  // reminders gets the parts `AAA`, `R2` and `impayée` after its number and amount; with no
  // reminders that part is false and the filter drops it.
  const kinds = { direct: 'PID', accident: 'AAA', classic: t('imports.classic', 'Classique') };
  return (
    <Text>
      {[
        t('imports.invoiceNumber', 'Facture {{number}}', { number: number ?? '' }).trim(),
        `${shownAmount(total)} €`,
        kinds[kind],
        reminders > 0 && `R${reminders}`,
        paidAt
          ? t('imports.paidOn', 'payée le {{day}}', { day: printedDay(paidAt) })
          : t('imports.unpaid', 'impayée'),
      ]
        .filter(Boolean)
        .join(' · ')}
    </Text>
  );
}
