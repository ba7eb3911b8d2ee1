/*
 * Lets the user pick a folder, lists the tables in it and shows the fields and first rows of the
 * one that is opened. TableExplorer owns the folder, the number of rows and a single copy action,
 * and hands them down; Tables adds which file is open. Keys tie the state to what it belongs to:
 * another folder or another file starts its part afresh. The copy buttons all go through useCopy,
 * which puts the text on the clipboard.
 */
import { ActionIcon, Badge, Button, Group, NumberInput, Stack, Text, Title, Tooltip } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconCopy } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../../data/notifications.ts';
import { formatNumber } from '../../data/numbers.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { formatSize } from '../../ui/file-size.ts';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { Answered, Empty, type QueryState } from '../../ui/pages/states.tsx';
import { PathField } from '../path-field.tsx';
import classes from './table-explorer.module.css';

/**
 * Serves both as the file ending sent to the operations and, in capitals, as the text of the empty
 * notice.
 */
type Format = '.dbf' | '.db';
type TableFile = AnswerOf<'list-record-tables'>[number];
/**
 * Derived from the hook below, so the props follow whatever it returns.
 */
type Copy = ReturnType<typeof useCopy>;

/**
 * The upper limit given to the number field.
 */
const MOST_ROWS = 100_000;

/** Shows the tables of a folder as another program has left them, and copies their structure and rows for support. */
export function TableExplorer({ format }: { format: Format }) {
  const { t } = useTranslation();
  // What stands in the field, kept apart from the chosen folder so that a half-typed path isn't
  // looked up.
  const [typed, setTyped] = useState('');
  // Changes only through choose. While it is empty, no tables are listed and copying all of them
  // is disabled.
  const [folder, setFolder] = useState('');
  // Shared by the preview and the copies, so both speak of the same number of rows.
  const [most, setMost] = useState(20);
  // Called once here and passed down, so that one running copy is known to all the copy buttons. A
  // call in each part would give each its own pending state.
  const copy = useCopy(folder, format, most);
  // Runs on a pick, on Enter and on leaving the field. Enter followed by leaving sets the same
  // folder twice, which React treats as no change.
  function choose(path: string) {
    setTyped(path);
    // Trimmed only here: a path pasted with a space at its end keeps it in the field, but the
    // folder is asked for without it.
    setFolder(path.trim());
  }
  // An emptied number field gives 0, as does text that isn't a number, so most is never NaN. The
  // folder is the key of Tables, so a new folder forgets the open file of the old one.
  return (
    <Stack flex={1} mih={0}>
      <PathField
        autoFocus
        maw="40rem"
        label={t('tableExplorer.folder', 'Dossier des tables')}
        value={typed}
        onChange={setTyped}
        onChosen={choose}
        onKeyDown={(event) => event.key === 'Enter' && choose(typed)}
        onBlur={() => choose(typed)}
      />
      <Group align="end">
        <NumberInput
          w="16rem"
          min={0}
          max={MOST_ROWS}
          step={10}
          allowDecimal={false}
          label={t('tableExplorer.most', 'Lignes à montrer et à copier')}
          value={most}
          onChange={(value) => setMost(Number(value) || 0)}
        />
        <Button variant="default" disabled={!folder} loading={copy.isPending} onClick={() => copy.start()}>
          {t('tableExplorer.copyAll', 'Copier toutes les tables (structure et lignes)')}
        </Button>
      </Group>
      {folder && <Tables key={folder} {...{ folder, format, most, copy }} />}
    </Stack>
  );
}

function Tables({
  folder,
  format,
  most,
  copy,
}: {
  folder: string;
  format: Format;
  most: number;
  copy: Copy;
}) {
  const { t } = useTranslation();
  // The name of the open file, or null before the first choice, when a hint takes the place of the
  // details.
  const [open, setOpen] = useState<string | null>(null);
  const files = useAnswer('list-record-tables', { folder, ending: format });
  // Made ahead of the answer because Answered takes it as a prop, for a folder without matching
  // tables.
  const none = (
    <Empty>
      {t('tableExplorer.none', 'Ce dossier ne contient aucune table ({{ending}}).', {
        ending: format.toUpperCase(),
      })}
    </Empty>
  );
  // The answer isn't taken as an argument, since TableFiles gets the whole query. The key on
  // OpenTable matters: without it the previous file's rows would stand in under the new file's
  // name while that one loads.
  return (
    <Answered by={files} empty={none}>
      {() => (
        <div className={classes.split}>
          <TableFiles files={files} copy={copy} onOpen={setOpen} />
          <div className={classes.detail}>
            {open ? (
              <OpenTable key={open} {...{ folder, most, copy }} file={open} />
            ) : (
              <Empty>
                {t('tableExplorer.choose', 'Choisissez une table pour voir sa structure et ses lignes.')}
              </Empty>
            )}
          </div>
        </div>
      )}
    </Answered>
  );
}

function TableFiles({
  files,
  copy,
  onOpen,
}: {
  /**
   * The query and not just its rows, because the list takes the state of loading along with the
   * data.
   */
  files: QueryState<TableFile[]>;
  copy: Copy;
  onOpen(file: string): void;
}) {
  const { t } = useTranslation();
  // Null means that there is no number to show and leaves the cell blank, whereas 0 is a real
  // count and is shown.
  const count = (value: number | null) => (value === null ? undefined : formatNumber(value));
  return (
    <DataTable<TableFile>
      label={t('tableExplorer.tables', 'Tables du dossier')}
      rows={files}
      keyOf={({ file }) => file}
      onOpen={({ file }) => onOpen(file)}
      columns={[
        {
          title: t('imports.table', 'Table'),
          // The bare name, while the cell also shows the size. The filter uses the bare name too,
          // so typing digits doesn't match a size.
          value: ({ file }) => file,
          show: ({ file, size }) => (
            <>
              {file}{' '}
              <Text span size="sm" c="dimmed">
                {formatSize(size)}
              </Text>
            </>
          ),
          filterBy: ({ file }) => file,
        },
        {
          title: t('tableExplorer.records', 'Lignes'),
          value: ({ records }) => records,
          // A file with an error shows a badge in place of its count, and its copy button is off
          // as well.
          show: ({ records, error }) =>
            error ? <Badge color="red">{t('tableExplorer.unreadable', 'Illisible')}</Badge> : count(records),
          align: 'end',
          width: '5.5rem',
        },
        {
          title: t('tableExplorer.fields', 'Champs'),
          value: ({ columns }) => columns,
          align: 'end',
          width: '5rem',
        },
      ]}
      actions={({ file, error }) => {
        // One text for the tooltip and for the accessible name, as the button holds only an icon.
        const label = t('tableExplorer.copy', 'Copier {{file}}', { file });
        return (
          <Tooltip label={label}>
            <ActionIcon
              aria-label={label}
              disabled={!!error || copy.isPending}
              onClick={() => copy.start(file)}
            >
              <IconCopy size={18} />
            </ActionIcon>
          </Tooltip>
        );
      }}
    />
  );
}

function OpenTable({ folder, file, most, copy }: { folder: string; file: string; most: number; copy: Copy }) {
  const { t } = useTranslation();
  // Typing 200 passes through 2 and 20 on the way; the pause of 400 ms keeps these from being
  // read. A file opened later starts with the current number at once.
  const [shown] = useDebouncedValue(most, 400);
  // While another number of rows is read, the previous answer of this same file stays as a
  // placeholder.
  const table = useAnswer(
    'read-record-table',
    { folder, file, most: shown },
    { placeholderData: (before) => before },
  );
  // The copy button names most, the number that will be sent, whereas the heading counts the rows
  // that really came: with most at 20 and a table of 7 records it says 7. Rows have no id of their
  // own, so their position is added to serve as the key. The query is spread around these numbered
  // rows to keep its state for the list.
  return (
    <Answered by={table}>
      {({ codePage, records, columns, rows }) => (
        <>
          <Group>
            <Title order={2}>{file}</Title>
            <Badge>{t('tableExplorer.codePage', 'Page de code {{codePage}}', { codePage })}</Badge>
            <Badge>
              {t('tableExplorer.recordCount', '{{formatted}} enregistrements', {
                formatted: formatNumber(records),
              })}
            </Badge>
            <Button variant="default" loading={copy.isPending} onClick={() => copy.start(file)}>
              {t('tableExplorer.copyTable', 'Copier la structure et {{rows}} lignes', { rows: most })}
            </Button>
          </Group>
          <Title order={3}>{t('tableExplorer.fields', 'Champs')}</Title>
          <Group gap="xs">
            {columns.map(({ name, type }, at) => (
              <Badge key={at} variant="default" tt="none">{`${name} · ${type}`}</Badge>
            ))}
          </Group>
          <Title order={3}>
            {t('tableExplorer.sample', 'Premières lignes ({{rows}})', { rows: rows.length })}
          </Title>
          {rows.length > 0 && (
            <DataTable<(typeof rows)[number] & { at: number }>
              label={t('tableExplorer.rowsOf', 'Lignes de {{file}}', { file })}
              rows={{ ...table, data: rows.map((row, at) => ({ ...row, at })) }}
              keyOf={({ at }) => at}
              minWidth={`${columns.length * 9}rem`}
              columns={columns.map(({ name, kind }, column) => ({
                title: name,
                // Cells have no names and are matched to the columns by position, so both lists
                // must keep the same order. Rows marked as deleted are shown too, struck through.
                value: ({ cells }) => shownCell(cells[column]),
                show: ({ cells, isDeleted }) =>
                  isDeleted ? <s>{shownCell(cells[column])}</s> : shownCell(cells[column]),
                ...(kind === 'number' && { align: 'end' as const }),
              }))}
            />
          )}
        </>
      )}
    </Answered>
  );
}

/**
 * React renders nothing for true and false, so they become marks. Null and undefined pass through
 * and leave the cell blank.
 */
const shownCell = (cell: string | number | boolean | null | undefined) =>
  typeof cell === 'boolean' ? (cell ? '✓' : '✗') : cell;

/** Copies one table of the folder, or all of them. */
function useCopy(folder: string, ending: Format, most: number) {
  const { t } = useTranslation();
  // The variables of the call tell the two messages apart: with a file the answer's row count is
  // named, without one the number of tables and the limit for each.
  const copy = useAction('copy-record-tables', {
    async onSuccess({ text, tables, rows }, { file }) {
      // Awaited before the notification, so no success is announced if the browser refuses the
      // clipboard.
      await navigator.clipboard.writeText(text);
      notifySuccess(
        file
          ? t('tableExplorer.copiedTable', '{{file}} copié : structure et {{rows}} lignes', { file, rows })
          : t(
              'tableExplorer.copiedAll',
              '{{tables}} tables copiées : structure et jusqu’à {{most}} lignes chacune',
              { tables, most },
            ),
      );
    },
  });
  return {
    isPending: copy.isPending,
    // Without an argument the file field is left out altogether, which stands for all tables.
    // Callers wrap this in an arrow function, because a click event passed straight on would be
    // taken for a file.
    start: (file?: string) => copy.mutate({ folder, ending, most, ...(file && { file }) }),
  };
}
