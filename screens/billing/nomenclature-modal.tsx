/*
 * Fits the general dialog for list files to the nomenclature. It supplies the explanation of the
 * expected CSV, the warning about prices, a wording for each rule and the request that loads the
 * list. The chosen file is read as text in the browser and sent whole with `load-nomenclature`;
 * its lines aren't parsed here. Whatever that request answers is handed back to the dialog.
 */
import { useTranslation } from 'react-i18next';
import type { NomenclatureRule } from '#shared/billing/codes/nomenclature.ts';
import { useRequest } from '../data/operations.ts';
import { text, type Text as Wording } from '../data/text.ts';
import { ListFileDialog } from '../reference/list-file-dialog.tsx';

/**
 * `Record` makes the type check demand a wording for each `NomenclatureRule`: a rule added to the
 * shared type is an error here until it has its text, and a misspelt one is refused. Each wording
 * names what is expected in a cell or in the file, as a phrase without a capital or a full stop.
 * They are declared with `text` because `t` comes from a hook, which can't run outside a
 * component.
 */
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

/** Loads the official list of acts from a file. */
export function NomenclatureModal({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  // The file is decoded before it is sent: `File.text()` reads it as UTF-8 whatever its real
  // encoding, and puts a replacement character where the bytes don't fit instead of failing. A
  // list saved in another encoding is thus sent with its accents already lost. If the reading or
  // the request fails, the promise given to the dialog is rejected.
  const ask = useRequest();
  return (
    <ListFileDialog
      title={t('nomenclature.title', 'Liste officielle des actes')}
      explanation={t(
        'nomenclature.explanation',
        'La CNS publie la nomenclature avec ses coefficients. Enregistrez-la depuis un tableur au format « CSV UTF-8 », avec les colonnes code, libelle, coefficient et nomenclature : 90 pour les médecins, 92 les dentistes, 50 les kinésithérapeutes, 39 les diététiciens, 30 les infirmiers, 31 les sages-femmes, 13 les orthophonistes, 53 les psychothérapeutes, 60 les analyses de laboratoire. Au-dessus, il faut deux lignes de deux cellules : version et 2027 ; valable_depuis et 01/01/2027.',
      )}
      warning={t(
        'nomenclature.warning',
        'Ses tarifs remplacent les anciens tout de suite, quelle que soit la date de la visite. Facturez donc d’abord les visites d’avant sa date. L’indice n’y est pas : vérifiez-le sous « Codes et indices CNS ».',
      )}
      accept=".csv,text/csv"
      rules={rules}
      load={async (file) => ask('load-nomenclature', { text: await file.text() })}
      onClose={onClose}
    />
  );
}
