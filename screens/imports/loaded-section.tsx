/*
 * Sums up the loaded export and warns about what in it is absent, unreadable or unknown. The
 * problems are split into three groups, each with its own alert, so one problem is never shown
 * twice. From here the user can look at the tables, copy a report for support, open the tool page
 * of the source program, or drop the export to choose another. Only an export that was already
 * reviewed needs a confirmation for that.
 */
import { Alert, Anchor, Button, Group, List, Text } from '@mantine/core';
import { IconAlertTriangle } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useLocation } from 'react-router';
import { notifySuccess } from '../data/notifications.ts';
import { formatNumber } from '../data/numbers.ts';
import { useAction } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { Section } from '../ui/pages/section.tsx';
import { CodePage } from './code-page.tsx';
import { type LoadedImport, toolPages, useSourceName } from './names.ts';
import { TablesDialog } from './tables-dialog.tsx';

/** What was loaded, and what of it the program's layout doesn't know. */
export function LoadedSection({ loaded }: { loaded: LoadedImport }) {
  const { t } = useTranslation();
  const sourceName = useSourceName();
  const { doctor } = useInstallation();
  const [isOpen, setOpen] = useState(false);
  const discard = useAction('discard-import');
  // The report is fetched on demand. The message waits for the clipboard, so it appears only once
  // the text has really been copied.
  const report = useAction('get-import-structure-report', {
    onSuccess: async (text) => {
      await navigator.clipboard.writeText(text);
      notifySuccess(t('imports.reportCopied', 'Copié : collez-le dans votre message à l’assistance.'));
    },
  });
  const { source, path, tables, problems, isReviewed } = loaded;
  async function chooseOther() {
    const question = {
      title: t('imports.chooseOtherTitle', 'Choisir un autre export ?'),
      message: t(
        'imports.chooseOtherHint',
        'Cet export a été vérifié, peut-être par un collègue. Pour l’importer, il faudra le charger et le vérifier de nouveau. Ce qui a été décidé est gardé un mois.',
      ),
      yes: t('imports.chooseOther', 'Choisir un autre export'),
    };
    // Without a review there is no checking to lose, so the question is passed over and the export
    // is discarded at once.
    if (!isReviewed || (await confirm(question))) discard.mutate({});
  }
  const { pathname } = useLocation();
  // Not every source need have a tool page; the button below is left out without one, and also on
  // that page itself.
  const tools = toolPages[source];
  // Missing tables share one alert that lists their names, since the advice is the same for them
  // all.
  const missing = problems.filter(({ kind }) => kind === 'missing-table');
  // Tables without headings get their own alert, because they cost the invoices while the rest can
  // still be imported.
  const unnamed = problems.filter(({ kind }) => kind === 'missing-heading');
  // Whatever is in neither group above, so a new kind of problem would turn up here rather than go
  // unseen.
  const others = problems.filter(({ kind }) => kind !== 'missing-table' && kind !== 'missing-heading');
  // Words one problem of the third group. Kinds with their own sentence come first, and the rest
  // fall through to the last one. Lines default to none, as not every problem has them.
  const textOf = ({ kind, table, column, rows, lines = [] }: (typeof problems)[number]) => {
    if (kind === 'stray-quote')
      return t('imports.strayQuotes', '{{table}} : guillemet isolé, à vérifier (ligne {{lines}})', {
        table,
        lines: lines.join(', ') + (rows > lines.length ? '…' : ''),
      });
    // Has to come before the next case, which has the same kind. With a column, single cells are
    // lost: table "a", column "b" and 4 rows give "a.b" and a count of 4. Without one, the whole
    // file is unreadable and the table field holds its name.
    if (kind === 'unreadable-file' && column)
      return t('imports.lostCells', '{{table}} : {{count}} textes ou images illisibles', {
        table: `${table}.${column}`,
        count: rows,
      });
    if (kind === 'unreadable-file')
      return t('imports.unreadableFile', '{{file}} : illisible', { file: table });
    if (kind === 'record-of-nobody')
      return t('imports.recordsOfNobody', {
        defaultValue_one: '{{table}} : {{count}} enregistrement sans patient',
        defaultValue_other: '{{table}} : {{count}} enregistrements sans patient',
        table,
        count: rows,
      });
    // The column is added only if there is one: "a.b" for an unknown column, "a" for a whole
    // table.
    return t('imports.unknownTable', {
      defaultValue_one: '{{table}} : {{count}} ligne ne sera pas importée',
      defaultValue_other: '{{table}} : {{count}} lignes ne seront pas importées',
      table: [table, column].filter(Boolean).join('.'),
      count: rows,
    });
  };
  // Made once for two possible places. It goes with the tables without headings if there are some,
  // otherwise with the other problems, and there only if a kind begins with "unknown". The button
  // is thus never shown twice.
  const copyReport = (
    <Button variant="default" mt="sm" loading={report.isPending} onClick={() => report.mutate({})}>
      {t('imports.copyReport', 'Copier le détail pour l’assistance')}
    </Button>
  );
  // Total over the loaded tables: 120 and 30 rows give 150.
  const rows = tables.reduce((sum, table) => sum + table.rows, 0);
  // The key of a listed problem joins kind, table and column, because a table can have several
  // problems.
  return (
    <Section title={t('imports.export', 'Export')}>
      <div>
        <Text fw={600}>{sourceName(source)}</Text>
        <Text c="dimmed" style={{ overflowWrap: 'anywhere' }}>
          {path}
        </Text>
        <Anchor component="button" type="button" onClick={() => setOpen(true)}>
          {t('imports.tables', '{{tables}} tables, {{rows}} lignes', {
            tables: tables.length,
            rows: formatNumber(rows),
          })}
        </Anchor>
      </div>
      {loaded.codePage && <CodePage path={path} {...loaded.codePage} />}
      {missing.length > 0 && (
        <Alert color="yellow" icon={<IconAlertTriangle />} title={t('imports.missing', 'Tables absentes')}>
          {t('imports.missingTables', '{{tables}}. Vérifiez que tout l’export a été copié.', {
            tables: missing.map(({ table }) => table).join(', '),
          })}
        </Alert>
      )}
      {unnamed.length > 0 && (
        <Alert
          color="yellow"
          icon={<IconAlertTriangle />}
          title={t('imports.noInvoices', 'Aucune facture ne sera importée')}
        >
          <div>
            {t(
              'imports.noInvoicesHint',
              'Cet export ne dit pas comment s’appellent les colonnes de ces tables : {{tables}}. Le reste peut être importé, et les factures plus tard, quand l’assistance connaîtra les colonnes.',
              { tables: unnamed.map(({ table }) => table).join(', ') },
            )}
          </div>
          {copyReport}
        </Alert>
      )}
      {others.length > 0 && (
        <Alert
          color="yellow"
          icon={<IconAlertTriangle />}
          title={t('imports.unknown', 'Vuzo ne connaît pas tout de cet export')}
        >
          <List mah="14rem" style={{ overflowY: 'auto' }}>
            {others.map((problem) => (
              <List.Item key={`${problem.kind} ${problem.table} ${problem.column}`}>
                {textOf(problem)}
              </List.Item>
            ))}
          </List>
          {!unnamed.length && others.some(({ kind }) => kind.startsWith('unknown')) && copyReport}
        </Alert>
      )}
      <Group>
        <Button variant="default" loading={discard.isPending} onClick={chooseOther}>
          {t('imports.chooseOther', 'Choisir un autre export')}
        </Button>
        {tools && doctor && pathname !== tools.path && (
          <Button variant="default" component={Link} to={tools.path}>
            {t(tools.title.key, tools.title.french)}
          </Button>
        )}
      </Group>
      {isOpen && <TablesDialog tables={tables} onClose={() => setOpen(false)} />}
    </Section>
  );
}
