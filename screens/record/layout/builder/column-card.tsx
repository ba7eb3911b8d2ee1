/*
 * Draws one column of a layout draft: its move and delete tools, its width and unit, and a card
 * for each block whose kind the vocabulary knows. Nothing is kept in local state here; a change to
 * the width or the blocks is built as a new column object from the current props and handed up
 * through onChange. A block card only reports a step, a colour or a deletion, and the column turns
 * that into a new item list. Moving or deleting the column itself and opening the block editor are
 * left to the parent.
 */
import { Button, Divider, Group, NumberInput, Paper, Text, Title } from '@mantine/core';
import {
  IconArrowDown,
  IconArrowLeft,
  IconArrowRight,
  IconArrowUp,
  IconPencil,
  IconPlus,
  IconTrash,
} from '@tabler/icons-react';
import { type DraftColumn, type DraftItem, swapped } from '#shared/records/layout/draft.ts';
import { isHealthParametersItem } from '#shared/records/layout/layout.ts';
import { positiveLayoutNumber, positivePixelNumber } from '#shared/records/layout/stored-values.ts';
import { DEFAULT_COLUMN_WIDTH_PERCENT, DEFAULT_COLUMN_WIDTH_PX } from '#shared/records/layout/vocabulary.ts';
import { SegmentedControl } from '../../../ui/forms/segmented-control.tsx';
import { ColorPicker, Tool } from '../tools.tsx';
import { describeItem, type LayoutVocabulary } from '../vocabulary.ts';
import { hasTitleColor, offeredKinds } from './block-editor.tsx';
import classes from './builder.module.css';

interface Props {
  column: DraftColumn;
  /**
   * Counted from 1: it appears in the title, and 1 disables the move to the left.
   */
  number: number;
  isLast: boolean;
  vocabulary: LayoutVocabulary;
  /**
   * Receives the whole column, not just the changed part, so the parent can replace its copy.
   */
  onChange(column: DraftColumn): void;
  onMove(step: -1 | 1): void;
  onDelete(): void;
  /** Without an item: a new block. */
  onEditBlock(item?: DraftItem): void;
}

/**
 * Choosing a unit also resets the width to that unit's default. Otherwise a width of 50 % would
 * turn into 50 px, since the number alone doesn't say what it measures.
 */
export function ColumnCard({
  column,
  number,
  isLast,
  vocabulary,
  onChange,
  onMove,
  onDelete,
  onEditBlock,
}: Props) {
  const { t } = vocabulary;
  // The width may be missing while the field is empty; the input then shows an empty string, which
  // keeps it controlled.
  const { width, unit, items } = column;
  // Decides the label, whether decimals are accepted and which function parses the typed width, so
  // these three agree with the unit.
  const isPixels = unit === 'px';
  // Blocks of a kind that the vocabulary lacks get no card but stay in the column, because each
  // edit below starts from items and not from shown. With items A, X, B and X unknown, moving B up
  // pairs it with A, its neighbour on the screen, and X is still in the list that is passed on.
  // The filter keeps the same objects, which the comparisons by identity rely on.
  const shown = items.filter(({ component }) => vocabulary.blocks.has(component));
  // Spreads the column of this render, so width and unit survive a change to the blocks.
  const setItems = (changed: DraftItem[]) => onChange({ ...column, items: changed });
  const title = t('patientLayoutBuilder.column.title', 'Colonne {{number}}', { number });
  // The card's share of the row is only a hint of the real width. A pixel column, or one with no
  // width yet, counts as the default percentage. The style then clamps the share to 5 to 100, so a
  // column of 2 % grows by 5 and stays usable, and one of 250 % grows by 100.
  const share = (!isPixels && width) || DEFAULT_COLUMN_WIDTH_PERCENT;
  return (
    <Paper
      component="section"
      aria-label={title}
      className={classes.column}
      style={{ flexGrow: Math.min(Math.max(share, 5), 100) }}
    >
      <Group gap={0}>
        <Title order={2} flex={1}>
          {title}
        </Title>
        <Tool
          icon={IconArrowLeft}
          label={t('patientLayoutBuilder.column.moveLeft', 'Déplacer à gauche')}
          disabled={number === 1}
          onClick={() => onMove(-1)}
        />
        <Tool
          icon={IconArrowRight}
          label={t('patientLayoutBuilder.column.moveRight', 'Déplacer à droite')}
          disabled={isLast}
          onClick={() => onMove(1)}
        />
        <Tool
          icon={IconTrash}
          label={t('patientLayoutBuilder.column.delete', 'Supprimer la colonne')}
          color="red"
          onClick={onDelete}
        />
      </Group>
      <Group gap="sm" align="end" wrap="nowrap">
        <NumberInput
          flex={1}
          label={
            isPixels
              ? t('patientLayoutBuilder.column.widthPixelLabel', 'Largeur (px)')
              : t('patientLayoutBuilder.column.widthLabel', 'Largeur (%)')
          }
          value={width ?? ''}
          allowNegative={false}
          allowDecimal={!isPixels}
          onChange={(value) =>
            onChange({ ...column, width: (isPixels ? positivePixelNumber : positiveLayoutNumber)(value) })
          }
        />
        <SegmentedControl
          size="xs"
          value={unit}
          data={[
            { value: '%', label: t('patientLayoutBuilder.column.widthPercent', 'Pourcent') },
            { value: 'px', label: t('patientLayoutBuilder.column.widthPixel', 'Pixels') },
          ]}
          onChange={(chosen) =>
            onChange(
              chosen === 'px'
                ? { ...column, unit: 'px', width: DEFAULT_COLUMN_WIDTH_PX }
                : { ...column, unit: '%', width: DEFAULT_COLUMN_WIDTH_PERCENT },
            )
          }
        />
      </Group>
      <Divider label={t('patientLayoutBuilder.column.blocks', 'Blocs')} labelPosition="left" />
      {shown.map((item, index) => (
        <BlockCard
          key={item.id}
          item={item}
          isFirst={index === 0}
          isLast={index === shown.length - 1}
          vocabulary={vocabulary}
          onMove={(step) => setItems(swapped(items, item, shown[index + step]))}
          onColor={(titleColor) =>
            setItems(items.map((each) => (each === item ? { ...item, titleColor } : each)))
          }
          onEdit={() => onEditBlock(item)}
          onDelete={() => setItems(items.filter((each) => each !== item))}
        />
      ))}
      <Button variant="subtle" leftSection={<IconPlus size={16} />} onClick={() => onEditBlock()}>
        {t('patientLayoutBuilder.blocks.add', 'Ajouter un bloc')}
      </Button>
    </Paper>
  );
}

interface BlockProps {
  item: DraftItem;
  /**
   * First and last are counted among the blocks on the screen. The disabled arrows thereby
   * guarantee that the neighbour at index + step exists.
   */
  isFirst: boolean;
  isLast: boolean;
  vocabulary: LayoutVocabulary;
  onMove(step: -1 | 1): void;
  /**
   * Without a colour the item's titleColor becomes undefined, and the title falls back to the
   * normal text colour.
   */
  onColor(color: string | undefined): void;
  onEdit(): void;
  onDelete(): void;
}

/**
 * Moving is possible for each block that has a card, but the edit and delete tools appear only if
 * offeredKinds lists its component. A known kind that isn't offered can therefore be rearranged
 * but neither changed nor removed here.
 */
function BlockCard({ item, isFirst, isLast, vocabulary, onMove, onColor, onEdit, onDelete }: BlockProps) {
  const { t } = vocabulary;
  // A block without a name is headed by its kind. With a name, the kind moves to the first small
  // line, ahead of the summary, so it is never shown twice.
  const { kind, name, summary } = describeItem(item, vocabulary);
  return (
    <article aria-label={name ?? kind} className={classes.block}>
      <Text fw={600} c={item.titleColor}>
        {name ?? kind}
      </Text>
      {[...(name ? [kind] : []), ...summary].map((line) => (
        <Text key={line} size="xs" c="dimmed">
          {line}
        </Text>
      ))}
      <Group gap={0} wrap="nowrap">
        <Text size="xs" c="dimmed" flex={1}>
          {heightLine(item, vocabulary)}
        </Text>
        {hasTitleColor(item) && (
          <ColorPicker
            label={t('patientLayoutBuilder.blocks.titleColor', 'Couleur du titre')}
            value={item.titleColor}
            onChange={onColor}
          />
        )}
        <Tool
          icon={IconArrowUp}
          label={t('patientLayoutBuilder.blocks.moveUp', 'Monter')}
          disabled={isFirst}
          onClick={() => onMove(-1)}
        />
        <Tool
          icon={IconArrowDown}
          label={t('patientLayoutBuilder.blocks.moveDown', 'Descendre')}
          disabled={isLast}
          onClick={() => onMove(1)}
        />
        {offeredKinds(vocabulary).includes(item.component) && (
          <>
            <Tool
              icon={IconPencil}
              label={t('patientLayoutBuilder.blocks.edit', 'Modifier le bloc')}
              onClick={onEdit}
            />
            <Tool
              icon={IconTrash}
              label={t('patientLayoutBuilder.blocks.delete', 'Supprimer le bloc')}
              color="red"
              onClick={onDelete}
            />
          </>
        )}
      </Group>
    </article>
  );
}

function heightLine(item: DraftItem, { t }: LayoutVocabulary): string {
  // Must come before the unit is looked at: such an item is described as automatic whatever height
  // and unit it carries.
  if (isHealthParametersItem(item)) return t('patientLayoutBuilder.meta.heightAuto', 'Hauteur : automatique');
  // Any unit other than px is worded as a percentage, so a height of 300 with px reads "Hauteur :
  // 300 px" and a height of 50 with % reads "Hauteur : 50 %".
  return item.unit === 'px'
    ? t('patientLayoutBuilder.meta.minHeight', 'Hauteur : {{value}} px', { value: item.height })
    : t('patientLayoutBuilder.meta.height', 'Hauteur : {{value}} %', { value: item.height });
}
