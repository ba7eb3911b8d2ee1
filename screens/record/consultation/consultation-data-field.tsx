/*
 * Draws one field of the open visit and picks its editor by type: the measures inputs, the ICD-10
 * search or a plain text area. All of them edit the same string, the visit's text under the type's
 * id: a change goes to the visit store and comes back through the slice, and leaving the field
 * flushes the drafts. Except for ICD-10, the block also offers a fill target that reads and writes
 * that same string.
 */
import { useEffect, useId } from 'react';
import { useTranslation } from 'react-i18next';
import type { ConsultationDataType } from '#shared/records/consultations.ts';
import { useSlice } from '../../data/observable.ts';
import { useRequest } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { type BlockProps, fillControls } from '../extension-points.ts';
import { fillMeasures, measureFields } from '../fill/fill-measures.ts';
import { fillText } from '../fill/fill-text.ts';
import { Block } from '../page/block.tsx';
import { consultationTypeOf } from '../page/item-types.ts';
import { useBmiFormula, useRecordData, useRecordStore } from '../store/record.ts';
import { Icd10Combobox } from './icd10-combobox.tsx';
import { MeasuresField } from './measures-field.tsx';
import { ConsultationTextField } from './text-field.tsx';

/** The `consultationData` block: one field of today's consultation. */
export function ConsultationBlock(props: BlockProps) {
  const type = consultationTypeOf(
    props.item,
    useRecordData(props.patientId).data?.consultationDataTypes ?? [],
  );
  // Without a matching type nothing is drawn. The field is a component of its own because its
  // hooks may not run conditionally.
  return type && <ConsultationDataField {...props} type={type} />;
}

function ConsultationDataField({ patientId, item, type }: BlockProps & { type: ConsultationDataType }) {
  const { t } = useTranslation();
  const id = useId();
  const request = useRequest();
  const bmiFormula = useBmiFormula();
  const { visit } = useRecordStore(patientId);
  const text = useSlice(visit, ({ texts }) => texts[type.id] ?? '');
  const events = {
    onChange: (typed: string) => visit.setTexts({ [type.id]: typed }),
    onBlur: () => visit.drafts.flushQuietly(),
  };
  // The first field of a record that was just opened is ready for typing. Focusing is slow, so it waits for the paint.
  useEffect(() => {
    // Focus is taken only while nothing else has it. When several fields mount together, the first
    // callback wins and the others leave it there.
    const focus = () => document.activeElement === document.body && document.getElementById(id)?.focus();
    requestAnimationFrame(() => setTimeout(focus));
  }, [id]);

  const look = { title: type.name, titleColor: item.titleColor };
  // Reads the store at the time of the call, not the `text` of this render, so a fill that ends
  // later sees what was typed meanwhile.
  const read = () => visit.state.texts[type.id] ?? '';
  const target = {
    ...{ patientId, key: `field:${type.id}`, place: String(type.id), owner: () => visit.key },
    ...(type.is_health_parameters
      ? {
          slot: { kind: 'measurements' as const, name: type.name, fields: measureFields() },
          ...fillMeasures(read, events.onChange, bmiFormula),
        }
      : { slot: { kind: 'text' as const, name: type.name }, ...fillText(read, events.onChange) }),
  };
  const title = type.is_health_parameters
    ? t('aiDictation.fill.measuresTitle', 'Remplir les mesures d’après la dictée')
    : t('aiDictation.fill.title', 'Remplir d’après la dictée');
  const fill = !type.is_icd10 && <Slots point={fillControls} props={{ target, title }} />;
  if (type.is_health_parameters) {
    return (
      <Block {...look} actions={fill}>
        <MeasuresField
          text={text}
          measurementKeys={item.measurementKeys}
          bmiFormula={bmiFormula}
          {...events}
        />
      </Block>
    );
  }
  const loadTemplates = () => request('get-consultation-data-templates-by-type', { typeId: type.id });
  return (
    <Block {...look} inputId={id} actions={fill} data-first-field>
      {type.is_icd10 ? (
        <Icd10Combobox id={id} value={text} {...events} />
      ) : (
        <ConsultationTextField id={id} text={text} onRequestTemplates={loadTemplates} {...events} />
      )}
    </Block>
  );
}
