/*
 * Edits one block in a form whose middle part depends on the chosen kind. The kind's entry in the
 * vocabulary reads a stored block into form values, draws the fields for them and writes them back
 * as a block. Height and unit are kept apart from these values, since they outlast a change of
 * kind. Nothing reaches the parent before the form is submitted.
 */
import { Group, NumberInput, Select } from '@mantine/core';
import { useState } from 'react';
import { isHealthParametersItem, type LayoutItem, type LayoutUnit } from '#shared/records/layout/layout.ts';
import { positiveLayoutNumber, positivePixelNumber } from '#shared/records/layout/stored-values.ts';
import { LAYOUT_BLOCK_KINDS } from '#shared/records/layout/vocabulary.ts';
import { Form } from '../../../ui/forms/form.tsx';
import { SegmentedControl } from '../../../ui/forms/segmented-control.tsx';
import { Dialog } from '../../../ui/pages/dialog.tsx';
import type { LayoutVocabulary } from '../vocabulary.ts';

const DEFAULT_BLOCK_HEIGHT = 20;

interface Props {
  /** Absent for a new block. */
  item?: LayoutItem;
  vocabulary: LayoutVocabulary;
  onSubmit(item: LayoutItem): void;
  onClose(): void;
}

/** Creates or changes one block. The fields of each kind come from its row in the table of blocks. */
export function BlockEditor({ item, vocabulary, onSubmit, onClose }: Props) {
  const { t, blocks } = vocabulary;
  const kinds = offeredKinds(vocabulary);
  // The stored block is read just for its own kind. Another kind starts from its defaults, and
  // going back to the first one brings back the stored values, not those typed meanwhile.
  const startWith = (component: string) => ({
    component,
    values: blocks
      .get(component)
      ?.options?.read(component === item?.component ? item : undefined, vocabulary),
  });
  // Kind and values share one state, so an editor never gets the values of another kind.
  const [{ component, values }, setKind] = useState(() => startWith(item?.component ?? kinds[0] ?? ''));
  const [height, setHeight] = useState<number | string>(item?.height ?? DEFAULT_BLOCK_HEIGHT);
  const [unit, setUnit] = useState<LayoutUnit>(item?.unit ?? '%');
  const options = blocks.get(component)?.options;
  // The block as it would be stored now, recomputed on each render. `component` comes last so that
  // the written options can't replace it.
  const own = { ...options?.write(values), component };
  // Depends on the written values as well as the kind, so the height fields can come and go while
  // the options are edited.
  const takesOwnHeight = isHealthParametersItem(own);

  function submit() {
    // A block that takes its own height still gets the stored or default numbers, as the item
    // carries both members. For the others, an entry that isn't a usable number, such as an
    // emptied field, becomes 300 pixels or 10 percent.
    const size = takesOwnHeight
      ? { height: item?.height ?? DEFAULT_BLOCK_HEIGHT, unit: item?.unit ?? '%' }
      : {
          height: unit === 'px' ? (positivePixelNumber(height) ?? 300) : (positiveLayoutNumber(height) ?? 10),
          unit,
        };
    // The form has no field for the title colour, so it is carried over from the stored block, and
    // dropped if the new kind has no coloured title.
    onSubmit({ ...own, ...size, titleColor: hasTitleColor(own) ? item?.titleColor : undefined });
  }

  const title = item
    ? t('patientLayoutBuilder.blocks.edit', 'Modifier le bloc')
    : t('patientLayoutBuilder.blocks.add', 'Ajouter un bloc');
  return (
    <Dialog title={title} onClose={onClose}>
      <Form
        submit={
          item
            ? t('patientLayoutBuilder.editor.apply', 'Appliquer')
            : t('patientLayoutBuilder.editor.add', 'Ajouter')
        }
        onSubmit={submit}
        onCancel={onClose}
      >
        <Select
          data-autofocus
          label={t('patientLayoutBuilder.editor.kind', 'Type de bloc')}
          data={kinds.map((value) => ({ value, label: blocks.get(value)?.label ?? value }))}
          value={component}
          allowDeselect={false}
          onChange={(chosen) => chosen && setKind(startWith(chosen))}
        />
        {options && (
          <options.Editor
            values={values}
            onChange={(changed) => setKind({ component, values: changed })}
            vocabulary={vocabulary}
          />
        )}
        {!takesOwnHeight && (
          <Group gap="sm" align="end">
            <NumberInput
              flex={1}
              label={t('patientLayoutBuilder.editor.height', 'Hauteur')}
              allowNegative={false}
              value={height}
              onChange={setHeight}
            />
            <SegmentedControl
              size="xs"
              value={unit}
              data={[
                { value: '%', label: t('patientLayoutBuilder.column.widthPercent', 'Pourcent') },
                { value: 'px', label: t('patientLayoutBuilder.column.widthPixel', 'Pixels') },
              ]}
              onChange={(chosen) => {
                setUnit(chosen === 'px' ? 'px' : '%');
                // Numbers aren't converted between units. For a block stored at 40 %, choosing
                // pixels gives 180, and going back gives 40 again, even if another percentage had
                // been typed. A new block goes back to 20.
                setHeight(chosen === item?.unit ? item.height : chosen === 'px' ? 180 : DEFAULT_BLOCK_HEIGHT);
              }}
            />
          </Group>
        )}
      </Form>
    </Dialog>
  );
}

/** The kinds that can be added, changed and deleted. Others, such as the templates block, can only be moved. */
export const offeredKinds = ({ blocks }: LayoutVocabulary): string[] =>
  LAYOUT_BLOCK_KINDS.filter((kind) => blocks.has(kind));

/**
 * Consultation data qualifies unless it is a health parameters block, which is why `type` is
 * needed besides the component.
 */
export const hasTitleColor = (item: Pick<LayoutItem, 'component' | 'type'>): boolean =>
  item.component === 'fixedData' || (item.component === 'consultationData' && !isHealthParametersItem(item));
