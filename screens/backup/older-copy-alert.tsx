/*
 * Tells the user that the data come from an older copy and what to check because of it: missing
 * notes, the next invoice number, the nomenclature and who has access. The copy comes from the
 * same hook that feeds the alert's count, so the two agree on whether there is one. The last
 * button closes the matter through 'close-older-copy'.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { parseMoment } from '#shared/dates.ts';
import { NomenclatureInUse } from '../billing/nomenclature-in-use.tsx';
import { dateInWords } from '../data/date-words.ts';
import { useAction } from '../data/operations.ts';
import { Section } from '../ui/pages/section.tsx';
import { useOlderCopy } from './older-copy.ts';

export function OlderCopyAlert() {
  const { t } = useTranslation();
  const copy = useOlderCopy();
  const close = useAction('close-older-copy');
  // Null covers no copy, no answer yet, and a user for whom the question isn't asked.
  if (!copy) return null;
  // When this gives no moment, the text falls back to a sentence without a date.
  const since = parseMoment(copy.since);
  // Stands in for people whose name is null, so that they are still counted among those with
  // access.
  const unnamed = t('olderCopy.unnamed', 'une personne sans nom');
  // The invoice sentence gets the whole copy as its values and picks nextInvoice from it. i18next
  // reads options from that same object, so a new field called "count", for example, would change
  // how the text is looked up. An empty people list isn't "nobody has access" but the opposite: no
  // password is asked, so anyone at the computer gets in.
  return (
    <Section title={t('olderCopy.title', 'Données d’une copie plus ancienne')}>
      <Text>
        {since
          ? t('olderCopy.since', 'Les données datent du {{date}}. Ce qui a été écrit depuis manque.', {
              date: dateInWords(since, { dateStyle: 'full', timeStyle: 'short' }),
            })
          : t('olderCopy.unknown', 'Ce qui a été écrit depuis cette copie manque.')}
      </Text>
      {copy.isAlone && (
        <Text>
          {t(
            'olderCopy.shared',
            'Si vous partagiez des patients avec des confrères, ce qu’ils avaient noté manque ici, allergies comprises, même si vous l’aviez complété. Demandez-leur un export fait depuis votre compte chez eux, et importez-le ici avec « Export / Import ».',
          )}
        </Text>
      )}
      <Text>
        {t(
          'olderCopy.number',
          'La prochaine facture aura le numéro {{nextInvoice}}, pour qu’aucun numéro ne soit donné deux fois.',
          copy,
        )}
      </Text>
      <NomenclatureInUse />
      <Text>
        {copy.people.length
          ? t(
              'olderCopy.people',
              'Les mots de passe et les droits sont ceux de la copie. Ont accès : {{people}}.',
              { people: copy.people.map((name) => name ?? unnamed).join(', ') },
            )
          : t(
              'olderCopy.nobody',
              'Aucun mot de passe n’est demandé : toute personne à cet ordinateur a accès.',
            )}
      </Text>
      <Group gap="sm">
        <Button variant="default" component={Link} to="/practice/users">
          {t('olderCopy.check', 'Vérifier les accès')}
        </Button>
        <Button variant="default" loading={close.isPending} onClick={() => close.mutate({})}>
          {t('olderCopy.close', 'C’est vérifié')}
        </Button>
      </Group>
    </Section>
  );
}
