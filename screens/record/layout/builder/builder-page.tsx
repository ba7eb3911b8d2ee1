/*
 * Lets the user arrange columns and blocks, and lists what still keeps the layout from being
 * saved. The draft hook owns the layout: every change here builds new arrays and passes a whole
 * draft to `edit`, while the template and history dialogs use `replace`. A block goes from its
 * column card to the editor through `target`, and comes back through `storeBlock`. Columns and
 * blocks are found by their draft ids, which also serve as React keys.
 */
import { Alert, Button, Group, List, Stack } from '@mantine/core';
import { IconHistory, IconLayoutColumns, IconPlus } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type DraftColumn,
  type DraftItem,
  type LayoutProblem,
  layoutProblems,
  newDraftId,
  swapped,
} from '#shared/records/layout/draft.ts';
import type { LayoutColumn, LayoutItem } from '#shared/records/layout/layout.ts';
import { DEFAULT_COLUMN_WIDTH_PERCENT } from '#shared/records/layout/vocabulary.ts';
import { type Text, text } from '../../../data/text.ts';
import { WorkspacePage } from '../../../ui/pages/layouts.tsx';
import { Answered, Failed } from '../../../ui/pages/states.tsx';
import { PatientLayoutPreview } from '../preview.tsx';
import { type RecordSettings, useRecordSettings } from '../record-layout.ts';
import { type LayoutVocabulary, useLayoutVocabulary } from '../vocabulary.ts';
import { BlockEditor } from './block-editor.tsx';
import classes from './builder.module.css';
import { ColumnCard } from './column-card.tsx';
import { LayoutHistoryDialog, TemplateDialog } from './dialogs.tsx';
import { useLayoutDraft } from './layout-draft.ts';

/** Builds the record page from columns and blocks. There is no save button: a complete layout saves itself. */
export function PatientLayoutSettingsPage() {
  const settings = useRecordSettings();
  const vocabulary = useLayoutVocabulary();
  // The builder is mounted once both answers are there, so its draft can start from a complete
  // layout.
  if (settings.data && vocabulary.data)
    return <Builder settings={settings.data} vocabulary={vocabulary.data} />;
  // Shows the state of the settings first, and that of the vocabulary once the settings have
  // arrived. The child draws nothing, as the builder takes over when both have data.
  return (
    <WorkspacePage>
      <Answered<unknown> by={settings.data ? vocabulary : settings}>{() => null}</Answered>
    </WorkspacePage>
  );
}

function Builder({ settings, vocabulary }: { settings: RecordSettings; vocabulary: LayoutVocabulary }) {
  const { t } = useTranslation();
  // The callback tells how a field's value is to be shown: the columns as a small drawing of the
  // page, other fields as text, with null and undefined as blank.
  const { draft, edit, replace, failure } = useLayoutDraft(settings.layout, (field) => ({
    name: t('pages.recordLayout', 'Mise en page'),
    show: (value) =>
      field === 'value.columns' ? (
        <PatientLayoutPreview
          columns={value as LayoutColumn[]}
          width={300}
          height={180}
          vocabulary={vocabulary}
        />
      ) : (
        String(value ?? '')
      ),
  }));
  const [dialog, setDialog] = useState<'templates' | 'history' | null>(null);
  // The block being edited, or the column that gets a new one if `item` is absent. Null closes the
  // editor.
  const [target, setTarget] = useState<{ columnId: number; item?: DraftItem } | null>(null);
  const { columns } = draft;
  // Spreads the draft first, so that its other members are kept.
  const setColumns = (changed: DraftColumn[]) => edit({ ...draft, columns: changed });
  // Replaces the column with the same id and leaves the others as the same objects.
  const setColumn = (changed: DraftColumn) =>
    setColumns(columns.map((each) => (each.id === changed.id ? changed : each)));

  function addColumn() {
    const id = newDraftId();
    // The id is made beforehand because the editor opened next must point to this column.
    // Cancelling that editor leaves the empty column in the draft.
    setColumns([...columns, { id, width: DEFAULT_COLUMN_WIDTH_PERCENT, unit: '%', items: [] }]);
    setTarget({ columnId: id });
  }

  function storeBlock(block: LayoutItem) {
    // `target` is this render's value, so it can still be read after the state is set to null
    // below.
    const column = columns.find(({ id }) => id === target?.columnId);
    const id = target?.item?.id;
    setTarget(null);
    // The column may be gone from the draft by now; the block is then dropped.
    if (!column) return;
    // A changed block keeps its id and its position, but its other members are replaced rather
    // than merged, so the editor has to return the block complete. With blocks 1, 2 and 3,
    // changing 2 gives 1, the new 2, 3; a new block goes to the end with a fresh id.
    const items = id
      ? column.items.map((item) => (item.id === id ? { ...block, id } : item))
      : [...column.items, { ...block, id: newDraftId() }];
    setColumn({ ...column, items });
  }

  // Both dialogs change the whole layout rather than a part of it, so they share these props.
  const replacing = { vocabulary, replace, onClose: () => setDialog(null) };
  // A move swaps the column with its neighbour: step 1 at index 0 exchanges the first two.
  // Deleting compares objects, not ids, which works because the card's column comes from the same
  // array. The editor is mounted anew for each target, so its fields start from the block just
  // chosen.
  return (
    <WorkspacePage
      actions={
        <Group gap="sm">
          <Button
            variant="default"
            leftSection={<IconLayoutColumns size={16} />}
            onClick={() => setDialog('templates')}
          >
            {t('patientLayoutBuilder.templates.button', 'Modèles')}
          </Button>
          <Button
            variant="default"
            leftSection={<IconHistory size={16} />}
            onClick={() => setDialog('history')}
          >
            {t('patientLayoutBuilder.history.button', 'Versions précédentes')}
          </Button>
        </Group>
      }
      mainAction={
        <Button leftSection={<IconPlus size={16} />} onClick={addColumn}>
          {t('patientLayoutBuilder.column.add', 'Ajouter une colonne')}
        </Button>
      }
    >
      <Stack>
        {failure && <Failed {...failure} />}
        <Problems problems={layoutProblems(draft)} />
        {columns.length === 0 && (
          <Alert color="blue" title={t('patientLayoutBuilder.state.emptyTitle', 'Pas encore de colonne')}>
            {t(
              'patientLayoutBuilder.state.emptyDescription',
              'Ajoutez une première colonne pour commencer la mise en page.',
            )}
          </Alert>
        )}
        <div className={classes.columns}>
          {columns.map((column, index) => (
            <ColumnCard
              key={column.id}
              column={column}
              number={index + 1}
              isLast={index === columns.length - 1}
              vocabulary={vocabulary}
              onChange={setColumn}
              onMove={(step) => setColumns(swapped(columns, column, columns[index + step]))}
              onDelete={() => setColumns(columns.filter((each) => each !== column))}
              onEditBlock={(item) => setTarget({ columnId: column.id, item })}
            />
          ))}
        </div>
      </Stack>
      {target && (
        <BlockEditor
          item={target.item}
          vocabulary={vocabulary}
          onSubmit={storeBlock}
          onClose={() => setTarget(null)}
        />
      )}
      {dialog === 'templates' && <TemplateDialog {...replacing} headerDisplay={settings.headerDisplay} />}
      {dialog === 'history' && <LayoutHistoryDialog {...replacing} />}
    </WorkspacePage>
  );
}

/**
 * The record type demands a text for each kind of problem, so adding a kind without one fails the
 * type check. The placeholders must be among the names that `Problems` passes in.
 */
const problemTexts: Record<LayoutProblem['kind'], Text> = {
  noColumns: text('patientLayoutBuilder.validation.noColumns', 'Ajoutez au moins une colonne.'),
  columnWidthMissing: text(
    'patientLayoutBuilder.validation.columnWidthMissing',
    'La colonne {{index}} doit avoir une largeur, en % ou en pixels.',
  ),
  emptyColumn: text('patientLayoutBuilder.validation.emptyColumn', 'La colonne {{index}} n’a aucun bloc.'),
  itemHeight: text(
    'patientLayoutBuilder.validation.itemHeight',
    'Le bloc {{item}} de la colonne {{column}} doit avoir une hauteur positive.',
  ),
  consultationMatch: text(
    'patientLayoutBuilder.validation.consultationMatch',
    'Le bloc de consultation {{item}} de la colonne {{column}} est incomplet.',
  ),
  fixedDataMatch: text(
    'patientLayoutBuilder.validation.fixedDataMatch',
    'Le bloc de données fixes {{item}} de la colonne {{column}} est incomplet.',
  ),
  charts: text(
    'patientLayoutBuilder.validation.charts',
    'Choisissez au moins une courbe (colonne {{column}}, bloc {{item}}).',
  ),
};

/**
 * The column number is passed under two names, as some texts say `index` and others `column`. For
 * an incomplete block 3 in column 2, `index` and `column` are both 2 and `item` is 3. Kind, column
 * and item together make the key, since one kind can occur in several places.
 */
function Problems({ problems }: { problems: LayoutProblem[] }) {
  const { t } = useTranslation();
  if (problems.length === 0) return null;
  return (
    <Alert
      color="yellow"
      title={t(
        'patientLayoutBuilder.validation.title',
        'Terminez la mise en page pour qu’elle soit enregistrée',
      )}
    >
      <List>
        {problems.map(({ kind, column, item }) => (
          <List.Item key={`${kind} ${column} ${item}`}>
            {t(problemTexts[kind].key, problemTexts[kind].french, { index: column, column, item })}
          </List.Item>
        ))}
      </List>
    </Alert>
  );
}
