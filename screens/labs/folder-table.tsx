/*
 * Edits a list of watched folders that belongs to the parent. Each change, addition or deletion
 * builds a new list and hands it whole to `onChange`, and the table shows it once the parent
 * passes it back as `rows`. The only state here is the index of the row just added, which decides
 * where the focus goes. Rows report just their changed fields, and the table merges them into the
 * row.
 */
import { ActionIcon, Button, Checkbox, Group, Select, Table } from '@mantine/core';
import { IconFolderOpen, IconPlus, IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import { useAction } from '../data/operations.ts';
import { useDoctorName, useInstallation } from '../shell/context.ts';
import { AutosaveInput } from '../ui/forms/autosave-input.tsx';
import { DateField } from '../ui/forms/date-field.tsx';

/** A folder that this computer watches for one doctor. */
export interface WatchedFolder<Type extends string> {
  doctor: string;
  /**
   * Empty until the user has chosen, as is `doctor`. A new row is therefore in the list before it
   * is complete.
   */
  type: Type | '';
  path: string;
  startFrom: string | null;
  active: boolean;
}

interface Props<Type extends string> {
  rows: readonly WatchedFolder<Type>[];
  /** What a folder may hold, with its name on screen. */
  types: Record<Type, string>;
  /** The doctors of this computer. */
  codes: readonly string[];
  /**
   * Hides adding and deleting and disables the fields. Rows that are merely replaced are disabled
   * too, but keep their delete column so that the cells still line up with the header.
   */
  readOnly?: boolean;
  /** Another setting replaces this row. */
  isReplaced?(row: WatchedFolder<Type>): boolean;
  /**
   * Receives the complete list, including rows without a doctor, type or path.
   */
  onChange(rows: WatchedFolder<Type>[]): void;
}

/** The folders, each changed in place. */
export function FolderTable<Type extends string>(props: Props<Type>) {
  const { rows, types, codes, readOnly, isReplaced, onChange } = props;
  const { t } = useTranslation();
  const { doctor: openDoctor } = useInstallation();
  /** The row in which the user goes on. */
  const [added, setAdded] = useState<number | null>(null);
  const add = () => {
    // The length before the addition is the index of the new row: with three rows, the new one is
    // at 3.
    setAdded(rows.length);
    // Prefers the doctor who is open, or takes the only one there is. With codes A and B and B
    // open, it is B. If neither is open it stays empty, so the user has to choose.
    const doctor = codes.find((code) => code === openDoctor || codes.length === 1) ?? '';
    onChange([...rows, { doctor, type: '', path: '', startFrom: localDay(), active: true }]);
  };
  return (
    <>
      {rows.length > 0 && (
        <Table.ScrollContainer minWidth="46rem" type="native">
          <Table layout="fixed" horizontalSpacing="xs">
            <Table.Thead>
              <Table.Tr>
                <Table.Th w="20%">{t('regiboxPage.doctor', 'Médecin')}</Table.Th>
                <Table.Th w="12.5rem">{t('regiboxPage.type', 'Contenu')}</Table.Th>
                <Table.Th w="8.5rem">{t('regiboxPage.folderStartFrom', 'À partir du')}</Table.Th>
                <Table.Th>{t('regiboxPage.path', 'Chemin')}</Table.Th>
                <Table.Th w="3rem">{t('regiboxPage.active', 'Actif')}</Table.Th>
                {!readOnly && <Table.Td w="2.5rem" />}
              </Table.Tr>
            </Table.Thead>
            <Table.Tbody>
              {rows.map((row, index) => (
                <FolderRow
                  // After a deletion, no row may keep the typed text of the one that stood in its place.
                  key={`${index}/${rows.length}`}
                  row={row}
                  codes={codes}
                  types={types}
                  disabled={readOnly || isReplaced?.(row)}
                  onChange={(changes) => onChange(rows.with(index, { ...row, ...changes }))}
                  isAdded={index === added}
                  onDelete={
                    readOnly
                      ? undefined
                      : () => {
                          // A deletion shifts the rows after it, so the remembered index would no
                          // longer stand for the added row.
                          setAdded(null);
                          // Works on a copy, because `rows` belongs to the parent and is read-only
                          // here.
                          onChange(rows.toSpliced(index, 1));
                        }
                  }
                />
              ))}
            </Table.Tbody>
          </Table>
        </Table.ScrollContainer>
      )}
      {!readOnly && (
        <Group>
          <Button variant="default" leftSection={<IconPlus size={16} />} onClick={add}>
            {t('regiboxPage.addFolder', 'Ajouter un dossier')}
          </Button>
        </Group>
      )}
    </>
  );
}

/**
 * One row with the means to change it. `onChange` takes only the fields that differ, and a missing
 * `onDelete` leaves out the delete cell.
 */
interface RowProps<Type extends string> {
  row: WatchedFolder<Type>;
  types: Record<Type, string>;
  codes: readonly string[];
  disabled?: boolean;
  isAdded: boolean;
  onChange(changes: Partial<WatchedFolder<Type>>): void;
  onDelete?(): void;
}

/**
 * Focus goes to the first choice still open in an added row: the doctor if none was filled in,
 * otherwise the type. A doctor or type that is missing is marked as an error only once a path is
 * there, so a fresh row doesn't start out red. The doctor of the row is always offered, even if
 * this computer doesn't list that code, as the field would otherwise look empty. Clearing the date
 * is ignored, so the earlier one stays.
 */
function FolderRow<Type extends string>(props: RowProps<Type>) {
  const { row, types, codes, disabled, isAdded, onChange, onDelete } = props;
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  // A chosen folder is saved at once, just as a typed path is on saving. An empty answer changes
  // nothing.
  const browse = useAction('choose-regibox-folder', { onSuccess: (path) => path && onChange({ path }) });
  return (
    <Table.Tr>
      <Table.Td>
        <Select
          autoFocus={isAdded && !row.doctor}
          aria-label={t('regiboxPage.doctor', 'Médecin')}
          data={[...new Set([...codes, row.doctor])]
            .filter(Boolean)
            .map((code) => ({ value: code, label: nameOf(code) }))}
          allowDeselect={false}
          disabled={disabled}
          value={row.doctor || null}
          error={!row.doctor && row.path !== ''}
          onChange={(doctor) => doctor && onChange({ doctor })}
        />
      </Table.Td>
      <Table.Td>
        <Select
          autoFocus={isAdded && row.doctor !== ''}
          aria-label={t('regiboxPage.type', 'Contenu')}
          data={Object.entries<string>(types).map(([value, label]) => ({ value, label }))}
          allowDeselect={false}
          disabled={disabled}
          value={row.type || null}
          error={!row.type && row.path !== ''}
          onChange={(type) => type && onChange({ type: type as Type })}
        />
      </Table.Td>
      <Table.Td>
        <DateField
          means="lastOrSoon"
          aria-label={t('regiboxPage.folderStartFrom', 'À partir du')}
          disabled={disabled}
          value={row.startFrom}
          onChange={(startFrom) => startFrom && onChange({ startFrom })}
        />
      </Table.Td>
      <Table.Td>
        <AutosaveInput
          aria-label={t('regiboxPage.path', 'Chemin')}
          placeholder={t('regiboxPage.pasteFolderPath', 'Collez le chemin du dossier')}
          disabled={disabled}
          value={row.path}
          onSave={(path) => onChange({ path })}
          rightSection={
            <ActionIcon
              size="sm"
              aria-label={t('regiboxPage.browse', 'Parcourir…')}
              disabled={disabled}
              onClick={() => browse.mutate({})}
            >
              <IconFolderOpen size={16} />
            </ActionIcon>
          }
        />
      </Table.Td>
      <Table.Td>
        <Checkbox
          aria-label={t('regiboxPage.active', 'Actif')}
          disabled={disabled}
          checked={row.active}
          onChange={() => onChange({ active: !row.active })}
        />
      </Table.Td>
      {onDelete && (
        <Table.Td>
          <ActionIcon
            color="red"
            aria-label={t('commonButtons.delete', 'Supprimer')}
            disabled={disabled}
            onClick={onDelete}
          >
            <IconTrash size={16} />
          </ActionIcon>
        </Table.Td>
      )}
    </Table.Tr>
  );
}
