/*
 * Sets up the shared file dialog for one reference list. It picks the sentence that describes the
 * expected file, supplies the wording for each rule a file can break, and turns the chosen file
 * into an upload. The operation receives the list and the file's name as input, with the file
 * itself beside them. Closing stays in the caller's hands.
 */
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import type { ListProblem, LoadableList } from '#shared/reference/entries.ts';
import { upload, WindowDoctor } from '../data/operations.ts';
import { text, type Text as Wording } from '../data/text.ts';
import { ListFileDialog } from './list-file-dialog.tsx';

/**
 * Keyed by `LoadableList`, so a list added to that type doesn't compile until its file is
 * explained here.
 */
const explanations: Record<LoadableList, Wording> = {
  drugs: text(
    'referenceLists.drugsFile',
    'Un fichier « CSV UTF-8 » avec les colonnes esante_id et nom. Pour un conditionnement, ajoutez cns_id, conditionnement, prix et taux ; pour le contrôle des ordonnances, vmp_id.',
  ),
  'icd10-fr': text('referenceLists.icd10FrFile', 'Le fichier LIBCIM10MULTI.TXT de l’ATIH, tel quel.'),
  'icd10-de': text('referenceLists.icd10DeFile', 'Le fichier icd10gm…syst_kodes.txt du BfArM, tel quel.'),
  addresses: text(
    'referenceLists.addressesFile',
    'Le registre national des localités et des rues (caclr.zip), tel que le cadastre le publie.',
  ),
};

/**
 * The property is the rule's name, not the end of its translation key: `amount` reads
 * `nomenclature.rule.number`, and `once` reads `nomenclature.rule.codeOnce`. A rule without
 * wording is a type error.
 */
const rules: Record<ListProblem['rule'], Wording> = {
  column: text('nomenclature.rule.column', 'une colonne de ce nom'),
  utf8: text('nomenclature.rule.utf8', 'un fichier enregistré en UTF-8'),
  amount: text('nomenclature.rule.number', 'un nombre, comme 11,95'),
  once: text('nomenclature.rule.codeOnce', 'un code qui n’est pas déjà plus haut'),
  empty: text('referenceLists.rule.empty', 'un fichier d’au moins une ligne'),
  filled: text('referenceLists.rule.filled', 'un texte'),
  whole: text('referenceLists.rule.whole', 'un nombre entier'),
  percent: text('referenceLists.rule.percent', 'un taux de 0 à 100'),
  icd10: text('referenceLists.rule.icd10', 'un code CIM-10, comme J06.9'),
  postalCode: text('referenceLists.rule.postalCode', 'un code postal de quatre chiffres'),
  register: text('referenceLists.rule.register', 'une archive qui contient TR.DICACOLO.RUCP'),
};

/** Loads a reference list from a file. */
export function LoadListModal({
  list,
  title,
  onClose,
}: {
  list: LoadableList;
  title: string;
  onClose(): void;
}) {
  const { t } = useTranslation();
  // Read from the context during render, because `load` runs later, in an event, where `use` can't
  // be called.
  const doctor = use(WindowDoctor);
  return (
    <ListFileDialog
      title={title}
      explanation={t(explanations[list].key, explanations[list].french)}
      rules={rules}
      load={(file) => upload('load-reference-list', { list, fileName: file.name }, file, { doctor })}
      onClose={onClose}
    />
  );
}
