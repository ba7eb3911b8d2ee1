import { ActionIcon, Button, Checkbox, Group, Select, Table } from '@mantine/core';
import { IconFolderOpen, IconPlus, IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay } from '#shared/dates.ts';
import { isReplacedByAuto } from '#shared/labs/folders.ts';
import { useAction } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { AutosaveInput } from '../ui/autosave-input.tsx';
import { DateField } from '../ui/date-field.tsx';
import { Section } from '../ui/section.tsx';
import { type CollectionProps, useDoctorNames } from './collection.ts';

type Row = CollectionProps['view']['rows'][number];

/** Folders outside the main one, each for one doctor. Every change is stored at once. */
export function FurtherFolders({ view, readOnly, reload }: CollectionProps) {
  const { t } = useTranslation();
  const { doctor: openDoctor } = useInstallation();
  const codes: string[] = view.doctors.map(({ code }) => code);
  const [draft, setDraft] = useState<Row[] | null>(null);
  const rows = draft ?? view.rows;
  const save = useAction('set-regibox-collection', {
    scope: { id: 'regibox-rows' },
    onSettled: () => reload(),
  });
  const store = (next: Row[]) => {
    setDraft(next);
    save.mutate({ rows: next }, { onSettled: () => setDraft((shown) => (shown === next ? null : shown)) });
  };
  const add = () => {
    const doctor = codes.find((code) => code === openDoctor || codes.length === 1) ?? '';
    setDraft([...rows, { doctor, type: '', path: '', startFrom: localDay(), active: true }]);
  };

  if (readOnly && !rows.length) return null;
  return (
    <Section title={t('regiboxPage.otherFolders', 'Autres dossiers')} wide={rows.length > 0 && 'full'}>
      {rows.length > 0 && (
        <Table.ScrollContainer minWidth="42rem" type="native">
          <Table layout="fixed" horizontalSpacing="xs">
            <Table.Thead>
              <Table.Tr>
                <Table.Th w="20%">{t('regiboxPage.doctor', 'Médecin')}</Table.Th>
                <Table.Th w="8.5rem">{t('regiboxPage.type', 'Contenu')}</Table.Th>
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
                  disabled={readOnly || isReplacedByAuto(row, rows)}
                  onChange={(changes) => store(rows.with(index, { ...row, ...changes }))}
                  onDelete={readOnly ? undefined : () => store(rows.toSpliced(index, 1))}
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
    </Section>
  );
}

interface RowProps {
  row: Row;
  codes: string[];
  disabled: boolean;
  onChange(changes: Partial<Row>): void;
  onDelete?(): void;
}

function FolderRow({ row, codes, disabled, onChange, onDelete }: RowProps) {
  const { t } = useTranslation();
  const nameOf = useDoctorNames();
  const browse = useAction('choose-regibox-folder', { onSuccess: (path) => path && onChange({ path }) });
  return (
    <Table.Tr>
      <Table.Td>
        <Select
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
          aria-label={t('regiboxPage.type', 'Contenu')}
          data={[
            { value: 'auto', label: t('regiboxPage.typeAuto', 'Tout') },
            { value: 'lab', label: t('regiboxPage.typeLab', 'Analyses') },
            { value: 'img', label: t('regiboxPage.typeImg', 'Imagerie') },
          ]}
          allowDeselect={false}
          disabled={disabled}
          value={row.type || null}
          error={!row.type && row.path !== ''}
          onChange={(type) => type && onChange({ type: type as Row['type'] })}
        />
      </Table.Td>
      <Table.Td>
        <DateField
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
