/*
 * Runs the typed SQL in one of two ways, as a statement or as a script, and shows the outcome
 * below. Both actions keep their last answer or error, so starting one resets the other, and a
 * single outcome is on screen at a time. A statement's answer is drawn as rows or as a count of
 * changes; a script's as a count or as its first error.
 */
import { Alert, Button, Group, ScrollArea, Stack, Table, Text, Textarea } from '@mantine/core';
import { IconPlayerPlay } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { Cell } from './cell.tsx';

/** How many rows are drawn. */
const SHOWN = 500;

export function SqlPanel() {
  const { t } = useTranslation();
  const [text, setText] = useState('');
  // A notice would be gone before somebody who has waited for a long text looks again.
  const execute = useAction('execute-db-editor-sql', { onError: () => {} });
  // Its errors are silenced like those of `execute`, because the alert below shows them and stays
  // until the next run.
  const script = useAction('execute-db-editor-script', { onError: () => {} });
  // One of the two at most is set, as each run resets the other action.
  const error = execute.error ?? script.error;
  const isBusy = execute.isPending || script.isPending;
  const isEmpty = !text.trim();
  // Ctrl+Enter in the text field doesn't pass through the button, so its conditions are checked
  // here again. Otherwise a second statement could start while the first is still running.
  const run = () => {
    if (isEmpty || isBusy) return;
    script.reset();
    execute.mutate({ text });
  };
  // Has no check of its own, as it is reached by its button alone, which is disabled for an empty
  // text or a running statement.
  const runScript = () => {
    execute.reset();
    script.mutate({ text });
  };
  return (
    <ScrollArea flex={1}>
      <Stack>
        <Text c="dimmed">
          {t(
            'dbEditor.sqlAbout',
            'Ce qui change ici agit aussitôt sur les données du médecin, sans les contrôles des autres pages.',
          )}
        </Text>
        <Textarea
          autoFocus
          autosize
          minRows={6}
          maxRows={16}
          spellCheck={false}
          aria-label={t('dbEditor.sql', 'SQL')}
          styles={{ input: { fontFamily: 'var(--mantine-font-family-monospace)' } }}
          value={text}
          onChange={(event) => setText(event.currentTarget.value)}
          onKeyDown={(event) => event.key === 'Enter' && event.ctrlKey && run()}
        />
        <Group>
          <Button
            leftSection={<IconPlayerPlay size={16} />}
            aria-keyshortcuts="Control+Enter"
            disabled={isEmpty || script.isPending}
            loading={execute.isPending}
            onClick={run}
          >
            {t('dbEditor.execute', 'Exécuter')}
          </Button>
          <Button
            variant="default"
            disabled={isEmpty || execute.isPending}
            loading={script.isPending}
            onClick={runScript}
          >
            {t('dbEditor.executeScript', 'Exécuter comme script')}
          </Button>
        </Group>
        {error && (
          <Alert color="red" role="alert">
            {errorText(error)}
          </Alert>
        )}
        {execute.data && <Result answer={execute.data} />}
        {script.data && <ScriptResult answer={script.data} />}
      </Stack>
    </ScrollArea>
  );
}

/**
 * The count also picks the form of the text by the rules of the language: in French, 0 takes the
 * singular, "0 ligne changée".
 */
function Changed({ count }: { count: number }) {
  const { t } = useTranslation();
  return (
    <Text role="status">
      {t('dbEditor.changed', {
        count,
        defaultValue_one: '{{count}} ligne changée',
        defaultValue_other: '{{count}} lignes changées',
      })}
    </Text>
  );
}

/**
 * A script can fail and still come back as an answer, so its errors are looked at here and not
 * only in `script.error`.
 */
function ScriptResult({ answer }: { answer: AnswerOf<'execute-db-editor-script'> }) {
  const { t } = useTranslation();
  // Undefined if the list is empty, which counts as success. Of several errors only the first is
  // shown.
  const [failure] = answer.errors;
  if (!failure) return <Changed count={answer.totalChanges} />;
  return (
    <Alert color="red" role="alert" title={t('dbEditor.scriptFailed', 'Rien n’a été changé')}>
      {failure.error}
    </Alert>
  );
}

/**
 * Of 1200 rows, 500 are drawn, and the line above the table reads "1200 lignes · les 500 premières
 * sont affichées".
 */
function Result({ answer }: { answer: AnswerOf<'execute-db-editor-sql'> }) {
  const { t } = useTranslation();
  // A statement that isn't a select has no rows to draw, just the number of changed ones.
  if (!answer.isSelect) return <Changed count={answer.changes} />;
  // Drawing is limited, as a very long table would hold up the page. The comparison with `count`
  // below uses what is left after this cut.
  const rows = answer.rows.slice(0, SHOWN);
  // The column names come from the first row, so an answer without rows has no header either.
  const columns = Object.keys(rows[0] ?? {});
  return (
    <>
      <Text role="status">
        {t('dbEditor.rows', {
          count: answer.count,
          defaultValue_one: '{{count}} ligne',
          defaultValue_other: '{{count}} lignes',
        })}
        {answer.count > rows.length &&
          ` · ${t('dbEditor.firstRows', 'les {{count}} premières sont affichées', { count: rows.length })}`}
      </Text>
      <Table.ScrollContainer minWidth="100%">
        <Table>
          <Table.Thead>
            <Table.Tr>
              {columns.map((name) => (
                <Table.Th key={name}>{name}</Table.Th>
              ))}
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {rows.map((row, index) => (
              <Table.Tr key={index}>
                {columns.map((name) => (
                  <Table.Td key={name}>
                    <Cell value={row[name]} />
                  </Table.Td>
                ))}
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      </Table.ScrollContainer>
    </>
  );
}
