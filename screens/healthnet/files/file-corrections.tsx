/*
 * Shows the amounts the CNS has settled from earlier files, one row for each correction, and warns
 * about memos that were sent again, changed or deleted before the reply came. A file without such
 * extras draws neither the table nor the warning.
 */
import { Alert, Table } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { ExtraKind, HealthNetFile } from '#shared/healthnet/records.ts';
import { cents } from '#shared/money.ts';
import { shownAmount } from '../../billing/history/amounts.ts';

/** The CNS's own words, in the order of its letters. */
const kinds: Record<ExtraKind, string> = {
  ajouts: 'Ajout',
  stornos: 'Storno',
  acomptes: 'Acompte',
  recouvrements: 'Recouvrement',
};

/** What the CNS has settled from earlier files with this one. */
export function FileCorrections({ file: { extras } }: { file: HealthNetFile }) {
  const { t } = useTranslation();
  // The rows follow the order of the kinds above, not the order in the file. The sign comes from
  // the kind alone: a storno that converts to 1250 or to -1250 cents becomes 1250 and gets a
  // minus, while an ajout gets none. Label and reference together form the row's key, so one
  // reference may appear under two kinds.
  const rows = Object.entries(kinds).flatMap(([kind, label]) =>
    (extras?.[kind as ExtraKind] ?? []).map(({ reference, net }) => ({
      label,
      reference,
      amount: Math.abs(cents(net)),
      isAdded: kind === 'ajouts',
    })),
  );
  // The two parts are independent: a reply can list memos sent twice without having any
  // corrections, or the reverse.
  return (
    <>
      {!!extras?.sentTwice?.length && (
        <Alert color="yellow">
          {t(
            'healthNet.files.sentTwice',
            'Ces mémoires ont été renvoyés, modifiés ou supprimés avant cette réponse : {{numbers}}. Voyez avec la CNS quelles séances elle a payées avant de les facturer à nouveau.',
            { numbers: extras.sentTwice.join(', ') },
          )}
        </Alert>
      )}
      {rows.length > 0 && (
        <Table withTableBorder>
          <Table.Tbody>
            {rows.map(({ label, reference, amount, isAdded }) => (
              <Table.Tr key={`${label} ${reference}`}>
                <Table.Td>{label}</Table.Td>
                <Table.Td>{reference}</Table.Td>
                <Table.Td ta="end" c={isAdded ? undefined : 'var(--mantine-color-error)'}>
                  {isAdded ? '' : '− '}
                  {shownAmount(amount)} €
                </Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      )}
    </>
  );
}
