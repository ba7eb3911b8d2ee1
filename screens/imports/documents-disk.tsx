/*
 * Offers the disks on which a doctor's documents can be kept, each with its free space where that
 * is known. The parent holds the choice, and null there means the current disk.
 */
import { Select } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { formatSize } from '../ui/file-size.ts';

interface Props {
  /** Null for doctors whom the import creates. */
  doctor: string | null;
  value: string | null;
  onChange(folder: string | null): void;
}

/** Where the documents of a doctor without any are kept. Shown only where there is a choice. */
export function DocumentsDisk({ doctor, value, onChange }: Props) {
  const { t } = useTranslation();
  const { data } = useAnswer('get-documents-disks', { of: doctor });
  // Nothing appears while the answer is loading, when the disk is fixed, or with a single disk.
  if (!data || data.isFixed || data.disks.length < 2) return null;
  // If no disk is marked as current, the first one counts as such. The check above leaves at least
  // two disks, so the first exists. Choosing the current disk hands null to the parent, not its
  // folder.
  const current = data.disks.find(({ isCurrent }) => isCurrent) ?? data.disks[0]!;
  return (
    <Select
      maw="28rem"
      allowDeselect={false}
      label={t('imports.disk', 'Disque pour les documents')}
      data={data.disks.map(({ folder, freeBytes }) => ({
        value: folder,
        label:
          freeBytes === null
            ? folder
            : t('imports.diskFree', '{{disk}} : {{free}} libres', {
                disk: folder,
                free: formatSize(freeBytes),
              }),
      }))}
      value={value ?? current.folder}
      onChange={(folder) => onChange(folder === current.folder ? null : folder)}
    />
  );
}
