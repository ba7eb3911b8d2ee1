/*
 * Shows one type of fixed data in the patient record as an editable text, together with
 * colleagues' texts, notes from elsewhere and, for chronic treatment, the treatment lists. The
 * text and its status live in the record store, not in the component: typing writes to the store,
 * and leaving the field saves. Dictated fills and recovered drafts go through the same store.
 * Local state only tells which dialog is open.
 */
import { ActionIcon, Alert, Button, Group, Loader, Text, Tooltip } from '@mantine/core';
import { IconCheck, IconHistory, IconPlus } from '@tabler/icons-react';
import { type ReactNode, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PatientAggregateFixedData } from '#shared/records/aggregate.ts';
import type { ChronicTreatmentList } from '#shared/records/chronic-lists.ts';
import {
  ALLERGIES_TYPE,
  CHRONIC_TREATMENT_TYPE,
  type FixedDataType,
  fillPlaces,
} from '#shared/records/fixed-data.ts';
import { useSlice } from '../../data/observable.ts';
import { Slots } from '../../shell/extensions.tsx';
import { ConsultationTextField } from '../consultation/text-field.tsx';
import { type BlockProps, fillControls } from '../extension-points.ts';
import { fillText } from '../fill/fill-text.ts';
import { Block } from '../page/block.tsx';
import { fixedDataTypeOf } from '../page/item-types.ts';
import { ReadFailure } from '../page/read-failure.tsx';
import { useColleagueGroups } from '../store/colleagues.ts';
import { emptyField } from '../store/fixed-texts.ts';
import { useRecordData, useRecordStore } from '../store/record.ts';
import { ChronicListCards, useMayEditLists } from './chronic-list-card.tsx';
import { ChronicTreatmentListModal } from './chronic-list-modal.tsx';
import { ColleagueTexts } from './colleague-texts.tsx';
import classes from './fixed-data.module.css';
import { FixedDataHistoryModal } from './history-modal.tsx';
import { NotesElsewhereLines, useNotesElsewhere } from './notes-elsewhere.tsx';
import { saveErrorText } from './save-dialogs.tsx';

/** The `fixedData` block. A text that couldn't be read gets no field: an empty one would say "no allergies". */
export function FixedDataBlock(props: BlockProps) {
  const { data, refetch } = useRecordData(props.patientId);
  // Undefined while the record is loading or when the item matches no type; in both cases the
  // block renders nothing.
  const type = data && fixedDataTypeOf(props.item, data.fixedDataTypes);
  if (!type) return null;
  // The field is a component of its own so that its hooks run only once the type and the record
  // are known.
  if (!data.failed.includes('fixedData')) return <FixedDataField {...props} type={type} record={data} />;
  return (
    <Block title={type.name} titleColor={props.item.titleColor}>
      <ReadFailure part={type.name} retry={refetch} />
    </Block>
  );
}

function FixedDataField(props: BlockProps & { type: FixedDataType; record: PatientAggregateFixedData }) {
  const { patientId, item, type, record } = props;
  const { t } = useTranslation();
  const id = useId();
  const { fixed } = useRecordStore(patientId);
  // A type that the store has no entry for yet falls back to emptyField, one shared object, so the
  // selected value stays the same between renders.
  const { text, status, error, recovered } = useSlice(fixed, (fields) => fields[type.id] ?? emptyField);
  const colleagues = useColleagueGroups(patientId, type.id);
  const mayEditLists = useMayEditLists();
  // These two dialogs need nothing but their name. Editing a list also needs the list, which is
  // why it has a state of its own.
  const [dialog, setDialog] = useState<'history' | 'newList' | null>(null);
  const [editedList, setEditedList] = useState<ChronicTreatmentList | null>(null);
  const isChronic = type.id === CHRONIC_TREATMENT_TYPE;
  // Only chronic treatment has lists; for other types the empty array makes the cards render
  // nothing and leaves the editor without its "above lists" mark.
  const lists = isChronic ? record.chronicTreatmentLists : [];
  // Colours the title of the allergies block once it holds more than spaces. A colour set on the
  // item itself wins over it.
  const warning = type.id === ALLERGIES_TYPE && text.trim() ? 'var(--mantine-color-error)' : undefined;
  // A failure shows in the field's status.
  const save = () => fixed.save(type.id).catch(() => {});

  // Not every type need have a place. Without one there is no target, and the fill control isn't
  // shown.
  const place = fillPlaces[type.id];
  // Compares the focused element's id with this field's. With the focus elsewhere, no blur would
  // follow to trigger the save, so it has to happen here.
  const fill = (filled: string) => {
    fixed.setText(type.id, filled);
    // Otherwise it is saved when it is left.
    if (document.activeElement?.id !== id) void save();
  };
  // Reads the text from the store at the moment of the call instead of using the rendered one, so
  // that an answer arriving late is merged with what was typed in the meantime.
  const target = place && {
    ...{ patientId, key: `fixed:${type.id}`, place, owner: () => null },
    ...{
      slot: { kind: 'text' as const, name: type.name },
      ...fillText(() => fixed.field(type.id).text, fill),
    },
  };
  // The history button waits for a save first, so that the text just typed is stored before the
  // history opens. As save swallows its failure, the dialog opens even when saving failed, and the
  // error shows in the block. The plus button follows the same right as editing lists.
  const actions = (
    <>
      {target && (
        <Slots
          point={fillControls}
          props={{ target, title: t('aiDictation.fill.title', 'Remplir d’après la dictée') }}
        />
      )}
      {status === 'saving' && <Loader size={14} />}
      {status === 'saved' && (
        <IconCheck
          size={16}
          color="var(--mantine-color-green-text)"
          role="img"
          aria-label={t('fixedDataSave.saved', 'Enregistré')}
        />
      )}
      {isChronic && mayEditLists && (
        <SmallButton
          label={t('chronicTreatmentList.titleCreate', 'Nouvelle liste de traitement')}
          onClick={() => setDialog('newList')}
        >
          <IconPlus size={16} />
        </SmallButton>
      )}
      {record.fixedDataHistoryTypeIds.includes(type.id) && (
        <SmallButton
          label={`${t('common.history', 'Historique')} — ${type.name}`}
          onClick={() => save().then(() => setDialog('history'))}
        >
          <IconHistory size={16} />
        </SmallButton>
      )}
    </>
  );
  // The generated id ties the block's title to the text field, and also serves to find the field
  // for the focus check and after a draft is taken back.
  return (
    <>
      <Block title={type.name} titleColor={item.titleColor ?? warning} inputId={id} actions={actions}>
        {status === 'error' && <ReadFailure message={saveErrorText(error)} retry={save} />}
        {recovered && (
          <RecoveredDraft
            text={recovered}
            onDrop={() => fixed.dropRecovered(type.id)}
            onTake={() => {
              fixed.takeRecovered(type.id);
              // Puts the cursor in the field, so the draft can be continued at once and is saved
              // when the field is left.
              document.getElementById(id)?.focus();
            }}
          />
        )}
        <ColleagueTexts patientId={patientId} type={type} groups={colleagues} />
        <NotesElsewhereLines notes={useNotesElsewhere(patientId, type.id)} />
        <div
          className={classes.editor}
          data-above-lists={lists.length > 0 || undefined}
          data-empty={!text || undefined}
        >
          <ConsultationTextField
            id={id}
            text={text}
            onChange={(typed) => fixed.setText(type.id, typed)}
            onBlur={save}
          />
        </div>
        <ChronicListCards patientId={patientId} lists={lists} onEdit={setEditedList} />
      </Block>
      {dialog === 'history' && (
        <FixedDataHistoryModal
          patientId={patientId}
          type={type}
          currentText={text}
          onRestored={(restored) => fixed.setStored(type.id, restored)}
          onClose={() => setDialog(null)}
        />
      )}
      {dialog === 'newList' && (
        <ChronicTreatmentListModal patientId={patientId} onClose={() => setDialog(null)} />
      )}
      {editedList && (
        <ChronicTreatmentListModal
          patientId={patientId}
          list={editedList}
          onClose={() => setEditedList(null)}
        />
      )}
    </>
  );
}

/**
 * The button holds just an icon, so the label is given twice: as a tooltip, and as the name that
 * screen readers announce.
 */
function SmallButton({ label, onClick, children }: { label: string; onClick(): void; children: ReactNode }) {
  return (
    <Tooltip label={label}>
      <ActionIcon size="sm" aria-label={label} onClick={onClick}>
        {children}
      </ActionIcon>
    </Tooltip>
  );
}

/**
 * Offers a draft that was typed but not saved. It changes nothing by itself: the draft stays
 * beside the current text until one of the buttons is pressed, and the parent then tells the store
 * to take it or drop it.
 */
function RecoveredDraft({ text, onTake, onDrop }: { text: string; onTake(): void; onDrop(): void }) {
  const { t } = useTranslation();
  return (
    <Alert color="yellow" p="sm" my="xs">
      <Text size="xs" fw={600}>
        {t('fixedDataDraft.title', 'Texte saisi, mais pas encore enregistré')}
      </Text>
      <Text className={classes.text}>{text}</Text>
      <Group gap="xs" mt="xs">
        <Button size="compact-xs" variant="default" onClick={onTake}>
          {t('fixedDataDraft.take', 'Reprendre')}
        </Button>
        <Button size="compact-xs" variant="default" onClick={onDrop}>
          {t('fixedDataDraft.drop', 'Effacer')}
        </Button>
      </Group>
    </Alert>
  );
}
