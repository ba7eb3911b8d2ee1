/*
 * Lists the doctors of an import report with their patients, consultations, documents and
 * invoices. Each row adds up its figures from the doctor's people and counts, in the order of the
 * column titles.
 */
import { Badge, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { formatNumber } from '../data/numbers.ts';
import type { AnswerOf } from '../data/operations.ts';
import { categoryNames } from './names.ts';

interface Props {
  doctors: AnswerOf<'get-import-report'>['doctors'];
  /**
   * Gives the name to show for a doctor's code. The code itself is printed below it, so two
   * doctors with the same name can still be told apart.
   */
  nameOf(code: string): string;
}

/** What each doctor of a practice has got. */
export function DoctorsTable({ doctors, nameOf }: Props) {
  const { t } = useTranslation();
  // The cells of a row are matched to these titles by position alone, and take their keys from
  // them too. A column added or moved here must be added or moved in the array of counts as well.
  // Patients are new plus added ones, and documents are scanned files plus lab reports: 12 and 3
  // show as 15. A count that is missing shows as 0.
  const titles = [
    t(categoryNames.patients.key, categoryNames.patients.french),
    t(categoryNames.consultations.key, categoryNames.consultations.french),
    t('imports.documents', 'Documents'),
    t(categoryNames.invoices.key, categoryNames.invoices.french),
  ];
  return (
    <Table>
      <Table.Thead>
        <Table.Tr>
          <Table.Th>{t('imports.doctor', 'Médecin')}</Table.Th>
          {titles.map((title) => (
            <Table.Th key={title} ta="end">
              {title}
            </Table.Th>
          ))}
        </Table.Tr>
      </Table.Thead>
      <Table.Tbody>
        {doctors.map(({ doctor, isArchived, people, counts }) => (
          <Table.Tr key={doctor}>
            <Table.Td>
              {nameOf(doctor)} {isArchived && <Badge color="gray">{t('imports.archived', 'Archivé')}</Badge>}
              <Text c="dimmed" size="sm">
                {doctor}
              </Text>
            </Table.Td>
            {[
              people.new + people.added,
              counts.consultations ?? 0,
              (counts.scannedFiles ?? 0) + (counts.labReports ?? 0),
              counts.invoices ?? 0,
            ].map((count, index) => (
              <Table.Td key={titles[index]} ta="end">
                {formatNumber(count)}
              </Table.Td>
            ))}
          </Table.Tr>
        ))}
      </Table.Tbody>
    </Table>
  );
}
