import { Button, FileButton, Group, Stack, Text } from '@mantine/core';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { NomenclatureProblem, NomenclatureRule } from '#shared/billing/codes/nomenclature.ts';
import { notifySuccess } from '../data/notifications.ts';
import { useAction } from '../data/operations.ts';
import { text, type Text as Wording } from '../data/text.ts';
import { ProblemTable } from '../reference/problem-table.tsx';
import { Dialog } from '../ui/dialog.tsx';

const rules: Record<NomenclatureRule, Wording> = {
  column: text('nomenclature.rule.column', 'une colonne de ce nom'),
  code: text('nomenclature.rule.code', '1 à 10 caractères, sans espace, « + » ni « * »'),
  codeOnce: text('nomenclature.rule.codeOnce', 'un code qui n’est pas déjà plus haut'),
  label: text('nomenclature.rule.label', 'le libellé de l’acte'),
  number: text('nomenclature.rule.number', 'un nombre, comme 11,95'),
  price: text('nomenclature.rule.price', 'un coefficient ou un montant'),
  nomenclature: text('nomenclature.rule.nomenclature', 'le numéro de la nomenclature, comme 90'),
  letters: text('nomenclature.rule.letters', 'des lettres, comme EN'),
  page: text('nomenclature.rule.page', 'un numéro de page'),
  remark: text('nomenclature.rule.remark', '« à lire », « sans assistance », « non cumul » ou « exige »'),
  codes: text(
    'nomenclature.rule.codes',
    'des codes séparés par des espaces ; deux au moins pour « non cumul »',
  ),
  utf8: text('nomenclature.rule.utf8', 'un fichier enregistré en UTF-8'),
  version: text('nomenclature.rule.version', 'la version de la liste, en tête du fichier'),
  date: text('nomenclature.rule.date', 'une date comme 01/09/2026, en tête du fichier'),
};

/** Loads the official list of acts from a file. A file with mistakes changes nothing, and they are listed. */
export function NomenclatureModal({ opened, onClose }: { opened: boolean; onClose(): void }) {
  const { t } = useTranslation();
  const [problems, setProblems] = useState<readonly NomenclatureProblem[]>([]);
  const load = useAction('load-nomenclature', {
    onSuccess: (answer) => {
      setProblems(answer.problems);
      if (answer.problems.length) return;
      notifySuccess(t('nomenclature.loaded', 'La liste officielle est maintenant utilisée.'));
      onClose();
    },
  });
  const forgetFile = useRef<() => void>(null);
  const read = async (file: File | null) => {
    if (file) load.mutate({ text: await file.text() });
    // Reset the input, or the same file couldn't be chosen again after it was corrected.
    forgetFile.current?.();
  };
  return (
    <Dialog
      opened={opened}
      onClose={onClose}
      size="form"
      title={t('nomenclature.title', 'Liste officielle des actes')}
    >
      <Stack>
        <Text>
          {t(
            'nomenclature.explanation',
            'La CNS publie la nomenclature avec ses coefficients. Enregistrez-la depuis un tableur au format « CSV UTF-8 », avec les colonnes code, libelle, coefficient et nomenclature.',
          )}
        </Text>
        <ProblemTable problems={problems} rules={rules} />
        <Group justify="end">
          <FileButton resetRef={forgetFile} accept=".csv,text/csv" onChange={read}>
            {(button) => (
              <Button {...button} loading={load.isPending} data-autofocus>
                {t('nomenclature.choose', 'Choisir le fichier')}
              </Button>
            )}
          </FileButton>
        </Group>
      </Stack>
    </Dialog>
  );
}
