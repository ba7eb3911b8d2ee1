/*
 * Lets the user pick a file, hands it to the `load` function of the caller and shows how that
 * went. The outcome lives in one mutation: a rejected `load` shows as a failure, a resolved one
 * with problems fills the table below the explanation, and one without problems notifies the user
 * and closes the dialog. After a failure or problems the dialog stays open, so another file can be
 * chosen at once.
 */
import { Alert, Button, FileButton, Group, Stack, Table, Text } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../data/notifications.ts';
import type { Text as Wording } from '../data/text.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Failed } from '../ui/pages/states.tsx';

interface Problem<Rule extends string> {
  /** 0 for the file as a whole. */
  row: number;
  column: string;
  value: string;
  /**
   * Key into `rules`. The shared type parameter makes the compiler demand a wording for each rule
   * that `load` can report.
   */
  rule: Rule;
}

interface Props<Rule extends string> {
  title: string;
  explanation: string;
  /** What loading the list changes at once. */
  warning?: string;
  /** The files that the picker offers; all if not given. */
  accept?: string;
  /**
   * Mistakes in the file must come back as `problems`, not as a rejection, which would show as a
   * failure without the table. An empty array means success.
   */
  load(file: File): Promise<{ problems: readonly Problem<Rule>[] }>;
  /** What each rule expects. */
  rules: Record<Rule, Wording>;
  onClose(): void;
}

/** Loads an official list from a file. A file with mistakes changes nothing, and they are listed. */
export function ListFileDialog<Rule extends string>(props: Props<Rule>) {
  const { title, explanation, warning, accept, load, rules, onClose } = props;
  const { t } = useTranslation();
  // `FileButton` puts its reset function here; it is null until then, hence the optional call in
  // `onSettled`.
  const forgetFile = useRef<() => void>(null);
  const loading = useMutation({
    mutationFn: load,
    onSuccess: ({ problems }) => {
      // Staying open is enough here: the render below takes the problems from `loading.data`.
      if (problems.length) return;
      notifySuccess(t('nomenclature.loaded', 'La liste officielle est maintenant utilisée.'));
      onClose();
    },
    // Reset the input, or the same file couldn't be chosen again after it was corrected.
    onSettled: () => forgetFile.current?.(),
  });
  return (
    <Dialog onClose={onClose} size="form" title={title}>
      <Stack>
        <Text>{explanation}</Text>
        {warning && <Alert color="yellow">{warning}</Alert>}
        {loading.error && <Failed error={loading.error} />}
        {loading.data && <Problems problems={loading.data.problems} rules={rules} />}
        <Group justify="end">
          <FileButton resetRef={forgetFile} accept={accept} onChange={(file) => file && loading.mutate(file)}>
            {(button) => (
              <Button {...button} loading={loading.isPending} data-autofocus>
                {t('nomenclature.choose', 'Choisir le fichier')}
              </Button>
            )}
          </FileButton>
        </Group>
      </Stack>
    </Dialog>
  );
}

function Problems<Rule extends string>({
  problems,
  rules,
}: Pick<Props<Rule>, 'rules'> & { problems: readonly Problem<Rule>[] }) {
  const { t } = useTranslation();
  // A successful load also sets `loading.data`, with an empty array. Without this check, the
  // message that nothing was changed could appear before the dialog closes.
  if (!problems.length) return null;
  return (
    <>
      <Text c="var(--mantine-color-error)" role="alert">
        {t('nomenclature.problems', 'Rien n’a été changé : le fichier contient des erreurs.')}
      </Text>
      <Table.ScrollContainer minWidth={0} maxHeight="16rem">
        <Table>
          <Table.Tbody>
            {problems.slice(0, 100).map(({ row, column, value, rule }) => (
              <Table.Tr key={`${row} ${column}`}>
                <Table.Td>{row > 0 && t('nomenclature.row', 'Ligne {{row}}', { row })}</Table.Td>
                <Table.Td>{column}</Table.Td>
                <Table.Td>{value}</Table.Td>
                <Table.Td c="dimmed">{t(rules[rule].key, rules[rule].french)}</Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      </Table.ScrollContainer>
    </>
  );
}
