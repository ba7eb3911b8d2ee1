/*
 * Fetches the state of the reference lists with a single query and shows a row for each, with its
 * size, its origin and, except for the analyses, a button that opens the upload dialog. The rows
 * are driven by the `names` table rather than by the answer. Each row remembers for itself whether
 * its dialog is open.
 */
import { Badge, Button, Group, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { shownCount } from '../data/numbers.ts';
import { type AnswerOf, useAnswer } from '../data/operations.ts';
import { text, type Text as Wording } from '../data/text.ts';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { LoadListModal } from './load-list-modal.tsx';

/**
 * Derived from the operation's answer, so a list added there must also be named below.
 */
type Lists = AnswerOf<'get-reference-lists'>;

/**
 * The order here is the order on the page, since `Object.keys` keeps the insertion order of such
 * keys.
 */
const names: Record<keyof Lists, Wording> = {
  drugs: text('referenceLists.drugs', 'Médicaments'),
  analyses: text('referenceLists.analyses', 'Analyses de laboratoire'),
  'icd10-fr': text('referenceLists.icd10Fr', 'CIM-10 en français'),
  'icd10-de': text('referenceLists.icd10De', 'CIM-10 en allemand'),
  addresses: text('referenceLists.addresses', 'Adresses du Luxembourg'),
};

/** A settings section: which reference lists are in use and since when, and the way to load the official ones. */
export function ReferenceLists() {
  const { t } = useTranslation();
  return (
    <Section title={t('referenceLists.title', 'Listes de référence')}>
      <Answered by={useAnswer('get-reference-lists', {})}>
        {(lists) =>
          (Object.keys(names) as (keyof Lists)[]).map((list) => (
            <ListInUse key={list} list={list} inUse={lists[list]} />
          ))
        }
      </Answered>
    </Section>
  );
}

function ListInUse({ list, inUse }: { list: keyof Lists; inUse: Lists[keyof Lists] }) {
  const { t } = useTranslation();
  // The dialog is mounted only while this is true, so its state starts afresh at each opening.
  const [isLoading, setLoading] = useState(false);
  const { entries, sample, loadedAt, fileName } = inUse;
  const name = t(names[list].key, names[list].french);
  // Passed to the translations as `entries`, not as i18next's own `count`, so no plural form is
  // selected.
  const count = shownCount(entries);
  // `loadedAt` alone decides between the two sentences; without it the list counts as delivered
  // with the program.
  const origin = loadedAt
    ? t('referenceLists.loadedAt', '{{entries}} entrées, chargées le {{day}}', {
        entries: count,
        day: printedDay(loadedAt),
      })
    : t('referenceLists.shipped', '{{entries}} entrées, livrées avec le programme', { entries: count });
  // The analyses get this remark and no load button. The test on `list` further down also narrows
  // its type to the lists that `LoadListModal` accepts.
  const withActs =
    list === 'analyses'
      ? t('referenceLists.withActs', 'font partie de la liste des actes (nomenclature 60)')
      : '';
  // The load buttons all read alike, so the labelled group tells a screen reader which list each
  // one belongs to.
  return (
    <Group justify="space-between" wrap="nowrap" role="group" aria-label={name}>
      <div>
        <Group gap="sm">
          <Text fw={500}>{name}</Text>
          {sample && <Badge color="gray">{t('referenceLists.sample', 'Exemple')}</Badge>}
        </Group>
        <Text c="dimmed">{joined(' · ', origin, fileName, withActs)}</Text>
      </div>
      {list !== 'analyses' && (
        <>
          <Button variant="default" flex="none" onClick={() => setLoading(true)}>
            {t('referenceLists.load', 'Charger un fichier')}
          </Button>
          {isLoading && <LoadListModal list={list} title={name} onClose={() => setLoading(false)} />}
        </>
      )}
    </Group>
  );
}
