/*
 * Shows chronic treatment lists as cards, with the medications above the free text lines. Editing
 * rights are decided once for all the cards: without them a card gets no edit callback and its
 * check slots render nothing. The cards hold no state, and the parent opens the editor when onEdit
 * hands it a list.
 */
import { ActionIcon, Group, Text } from '@mantine/core';
import { IconAlignLeft, IconPencil, IconPill } from '@tabler/icons-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChronicTreatmentLine, ChronicTreatmentList } from '#shared/records/chronic-lists.ts';
import { Slots } from '../../shell/extensions.tsx';
import { chronicListChecks } from '../extension-points.ts';
import { useIsDietitian } from '../layout/record-layout.ts';
import classes from './fixed-data.module.css';

/** A dietitian reads treatment lists, but doesn't write them. */
export const useMayEditLists = (): boolean => !useIsDietitian();

/** The doctor's own chronic treatment lists, or a colleague's. */
export function ChronicListCards({
  patientId,
  lists,
  isColleagues = false,
  onEdit,
}: {
  patientId: number;
  lists: ChronicTreatmentList[];
  isColleagues?: boolean;
  onEdit(list: ChronicTreatmentList): void;
}) {
  // For a dietitian this is false, which removes the pencil and also the check controls: the check
  // function then returns false, and React renders nothing for it.
  const mayEdit = useMayEditLists();
  return (
    <>
      {lists.map((list) => (
        <ListCard
          key={list.id}
          list={list}
          onEdit={mayEdit ? () => onEdit(list) : undefined}
          check={(lines, label) =>
            mayEdit && <Slots point={chronicListChecks} props={{ patientId, lines, label, isColleagues }} />
          }
        />
      ))}
    </>
  );
}

function ListCard({
  list,
  onEdit,
  check,
}: {
  list: ChronicTreatmentList;
  onEdit?(): void;
  /**
   * Called once with all the lines for the card's header, then once per line with an array of one.
   * The same extension point thus serves the whole list and a single line, and the label says
   * which is meant.
   */
  check(lines: readonly ChronicTreatmentLine[], label: string): ReactNode;
}) {
  const { t } = useTranslation();
  // Any kind other than 'med' counts as text, so no line is lost between the two groups. Three
  // lines of which two are 'med' give two medications and one text.
  const medications = list.lines.filter(({ kind }) => kind === 'med');
  const texts = list.lines.filter(({ kind }) => kind !== 'med');
  // One medication is enough for the pill; a list of texts alone, or an empty one, gets the text
  // icon.
  const Icon = medications.length > 0 ? IconPill : IconAlignLeft;
  const editLabel = t('chronicTreatmentList.editList', 'Modifier la liste');
  return (
    <div className={classes.list}>
      <Group gap="xs" wrap="nowrap" c="dimmed">
        {check(list.lines, t('chronicTreatmentList.checkAll', 'Prescrire toute la liste'))}
        <Icon size={14} />
        <Text size="xs" fw={600} flex={1} truncate>
          {list.name?.trim()}
        </Text>
        {onEdit && (
          <ActionIcon size="sm" title={editLabel} aria-label={editLabel} onClick={onEdit}>
            <IconPencil size={14} />
          </ActionIcon>
        )}
      </Group>
      {medications.length > 0 && (
        <ul>
          {medications.map((line) => (
            <li key={line.line_id}>
              {check([line], line.full_name ?? '')}
              <div>
                <Text truncate title={line.full_name ?? undefined}>
                  {line.full_name}
                </Text>
                <Text size="xs" c="dimmed">
                  {line.instructions}
                </Text>
              </div>
            </li>
          ))}
        </ul>
      )}
      {texts.length > 0 && (
        <ul>
          {texts.map((line) => (
            <li key={line.line_id}>
              {check([line], line.text ?? '')}
              <div className={classes.text}>{line.text}</div>
            </li>
          ))}
        </ul>
      )}
      {list.lines.length === 0 && <Text c="dimmed">{t('chronicTreatmentList.emptyList', 'Liste vide')}</Text>}
    </div>
  );
}
