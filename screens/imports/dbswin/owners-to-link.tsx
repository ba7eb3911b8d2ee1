/*
 * Asks for each unmatched owner of images which patient it is, or whether to leave the images
 * aside. The parent holds the decisions; this table only hands back a new, complete record through
 * onChange. The picker and the skip button of a row write to the same entry, so choosing one
 * replaces the other. The picker offers the candidates of the scan and turns to a search of the
 * patients once enough is typed.
 */
import { Button, Table, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { Section } from '../../ui/pages/section.tsx';

type Owner = AnswerOf<'scan-dbswin-folder'>['owners'][0];
type Candidate = Owner['candidates'][0];
/** By the owner's key. */
export type Decisions = Readonly<Record<string, Candidate | 'skip'>>;

interface Props {
  owners: readonly Owner[];
  decisions: Decisions;
  onChange(decisions: Decisions): void;
}

/** Asks who the people are whom no card matches for certain. */
export function OwnersToLink({ owners, decisions, onChange }: Props) {
  const { t } = useTranslation();
  // An undecided owner has no entry at all, rather than one with null, because the page counts
  // entries to know whether something is unsaved. The old entry is therefore always taken out, and
  // put back only if there is a decision. This is also how a second click on the skip button
  // undoes it.
  const decide = (key: string, decision: Candidate | 'skip' | null) => {
    const { [key]: _, ...others } = decisions;
    onChange(decision ? { ...others, [key]: decision } : others);
  };
  const undecided = owners.filter(({ key }) => !decisions[key]);
  // Fills in only the owners without a decision, so patients already chosen stay. It has to be a
  // single onChange: calling decide in a loop would start from the same decisions each time, and
  // only the last owner would be kept.
  const skipOthers = () =>
    onChange({ ...decisions, ...Object.fromEntries(undecided.map(({ key }) => [key, 'skip' as const])) });
  return (
    <Section wide title={t('dbswinImport.toLink', 'À relier : {{count}}', { count: owners.length })}>
      <Text>
        {t(
          'dbswinImport.toLinkHint',
          'Vuzo ne reconnaît pas ces personnes avec certitude. Choisissez leur patient, ou laissez leurs images de côté.',
        )}
      </Text>
      {owners.length > 1 && (
        <Button variant="default" w="fit-content" disabled={!undecided.length} onClick={skipOthers}>
          {t('dbswinImport.skipOthers', 'Laisser de côté tous les autres')}
        </Button>
      )}
      <Table verticalSpacing="xs">
        <Table.Tbody>
          {owners.map((owner) => (
            <Table.Tr key={owner.key}>
              <Table.Td>
                <Text fw={600}>{`${owner.surname} ${owner.name}`.trim() || '—'}</Text>
                <Text c="dimmed" size="sm">
                  {[
                    printedDay(owner.birthDate),
                    owner.cardNumber && `n° ${owner.cardNumber}`,
                    t('dbswinImport.total', 'Images : {{count}}', { count: owner.images }),
                  ]
                    .filter(Boolean)
                    .join(' · ')}
                </Text>
              </Table.Td>
              <Table.Td w="20rem">
                <OwnerPatient
                  owner={owner}
                  decision={decisions[owner.key]}
                  onChoose={(patient) => decide(owner.key, patient)}
                />
              </Table.Td>
              <Table.Td>
                <Button
                  variant={decisions[owner.key] === 'skip' ? 'light' : 'default'}
                  aria-pressed={decisions[owner.key] === 'skip'}
                  onClick={() => decide(owner.key, decisions[owner.key] === 'skip' ? null : 'skip')}
                >
                  {t('dbswinImport.skipPatient', 'Laisser de côté')}
                </Button>
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
    </Section>
  );
}

interface OwnerPatientProps {
  owner: Owner;
  /**
   * Undefined for an owner without an entry; the index type of Decisions does not say so by
   * itself.
   */
  decision: Decisions[string] | undefined;
  onChoose(patient: Candidate | null): void;
}

/**
 * The function passed as useFound calls a hook, so it must be called under the rules of hooks,
 * during each render and without conditions.
 */
function OwnerPatient({ owner, decision, onChoose }: OwnerPatientProps) {
  const { t } = useTranslation();
  return (
    <SearchSelect<Candidate>
      proposes
      aria-label={t('dbswinImport.patientOf', 'Patient de {{name}}', {
        name: `${owner.surname} ${owner.name}`,
      })}
      placeholder={t('dbswinImport.pickPatient', 'Nom ou date de naissance')}
      // Whoever is left out loses the patient who was chosen before.
      value={decision && decision !== 'skip' ? decision : null}
      onChange={onChoose}
      useFound={(typed) => useCandidates(typed, owner)}
      keyOf={({ id }) => id}
      nameOf={labelOf}
    />
  );
}

/** Those whom the scan proposes, until two letters are typed. */
function useCandidates(typed: string, { candidates }: Owner) {
  const q = typed.trim();
  // The length is taken after trimming: "M " counts as one letter and still gives the candidates
  // of the scan, while "Mu" starts a search.
  const isSearch = q.length >= 2;
  // A hook cannot be called conditionally, so the query is always set up and `enabled` holds it
  // back. Its data is ignored below until there is a search, and the scan's candidates stand in
  // without an error.
  const { data, error } = useAnswer('search-dbswin-patients', { q }, { enabled: isSearch });
  return isSearch ? { data, error } : { data: candidates, error: null };
}

/**
 * A part that comes out empty is dropped together with its separator. Birth date and matricule
 * help to tell people of the same name apart.
 */
const labelOf = ({ name, birthDate, matricule }: Candidate): string =>
  [name, printedDay(birthDate), shownMatricule(matricule)].filter(Boolean).join(' · ');
