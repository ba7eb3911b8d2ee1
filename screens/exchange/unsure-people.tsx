/*
 * Sorts the people an import would leave out into those with a possible card here, who get a
 * question, and those without one, who are only listed with the reason. The component keeps no
 * state: ImportSteps holds the answers, and each choice goes back through onChange as a whole new
 * object. Having no answer is a valid state too and shows as the third option. LeftPeople also
 * serves ImportOutcome for those who stayed out.
 */
import { Group, Radio, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { Section } from '../ui/pages/section.tsx';
import type { ImportChoices, ImportPreview } from './import-steps.tsx';
import { leftReasons } from './words.ts';

type Left = ImportPreview['leftPeople'][number];

/** Those of whom only the user can tell whether a card here is theirs, and those who stay out anyway. */
export function UnsurePeople({
  people,
  answers,
  onChange,
}: {
  people: readonly Left[];
  answers: ImportChoices['people'];
  onChange(answers: ImportChoices['people']): void;
}) {
  const { t } = useTranslation();
  // card alone decides between question and list, which is why the code below may use card! for a
  // question.
  const questions = people.filter(({ card }) => card);
  const others = people.filter(({ card }) => !card);

  function answer({ rid, card }: Left, value: string) {
    // The old answer is taken out first, so choosing "open" leaves no entry at all instead of an
    // empty one.
    const { [rid]: _, ...rest } = answers;
    // "same" gives the card's uuid, "different" gives null, and "open" gives undefined. The test
    // below must be for undefined, since null is a real answer. seen goes back unchanged from the
    // card that the user was shown.
    const chosen = { same: card!.uuid, different: null }[value];
    onChange(chosen === undefined ? rest : { ...rest, [rid]: { card: chosen, seen: card!.seen } });
  }
  const givenTo = ({ rid }: Left) => {
    const given = answers[rid];
    // The reverse of answer: no entry is "open", an entry with a card is "same", an entry with
    // null is "different".
    if (!given) return 'open';
    return given.card ? 'same' : 'different';
  };
  return (
    <>
      {questions.length > 0 && (
        <Section wide title={t('dataExchange.unsure', 'Est-ce la même personne ?')}>
          <Text c="dimmed">
            {t(
              'dataExchange.unsureHint',
              'Vous seul pouvez le dire. Sans réponse, la personne du fichier n’est pas importée, ni rien de son dossier.',
            )}
          </Text>
          {questions.map((left) => (
            <Radio.Group
              key={left.rid}
              value={givenTo(left)}
              onChange={(value) => answer(left, value)}
              aria-label={nameOf(left.person)}
            >
              <Table layout="fixed">
                <Table.Tbody>
                  <PersonRow title={t('dataExchange.inFile', 'Dans le fichier')} person={left.person} />
                  <PersonRow title={t('dataExchange.here', 'Chez vous')} person={left.card!} />
                </Table.Tbody>
              </Table>
              <Group mt="sm" mb="md" gap="xl">
                <Radio value="same" label={t('dataExchange.same', 'La même personne')} />
                <Radio value="different" label={t('dataExchange.different', 'Deux personnes')} />
                <Radio value="open" label={t('dataExchange.open', 'Je ne sais pas : ne pas l’importer')} />
              </Group>
            </Radio.Group>
          ))}
        </Section>
      )}
      {others.length > 0 && (
        <Section wide title={t('dataExchange.left', 'Personnes laissées de côté')}>
          <LeftPeople people={others} />
        </Section>
      )}
    </>
  );
}

/** Who wasn't imported, and why. */
export function LeftPeople({ people }: { people: readonly Left[] }) {
  const { t } = useTranslation();
  return (
    <Table>
      <Table.Tbody>
        {people.map(({ rid, person, because }) => (
          <Table.Tr key={rid}>
            <Table.Td>{nameOf(person)}</Table.Td>
            <Table.Td>{shownMatricule(person.matricule)}</Table.Td>
            <Table.Td>{t(leftReasons[because]!.key, leftReasons[because]!.french)}</Table.Td>
          </Table.Tr>
        ))}
      </Table.Tbody>
    </Table>
  );
}

function PersonRow({ title, person }: { title: string; person: Left['person'] }) {
  return (
    <Table.Tr>
      <Table.Th w="8.5rem">{title}</Table.Th>
      <Table.Td>
        <b>{nameOf(person)}</b>
      </Table.Td>
      <Table.Td w="7rem">{person.birthDate && printedDay(person.birthDate)}</Table.Td>
      <Table.Td w="9.5rem">{shownMatricule(person.matricule)}</Table.Td>
      <Table.Td>{[person.address, person.phone].filter(Boolean).join(', ')}</Table.Td>
    </Table.Tr>
  );
}

/**
 * Empty parts drop out together with their brackets: surname A, maidenName B and name C give "A
 * (B) C", and without maidenName "A C".
 */
const nameOf = ({ surname, maidenName, name }: Left['person']): string =>
  [surname, maidenName && `(${maidenName})`, name].filter(Boolean).join(' ');
