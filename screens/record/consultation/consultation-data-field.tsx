import { useEffect, useId } from 'react';
import type { ConsultationDataType } from '#shared/records/consultations.ts';
import { useSlice } from '../../data/observable.ts';
import { useRequest } from '../../data/operations.ts';
import type { BlockProps } from '../extension-points.ts';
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
  return type && <ConsultationDataField {...props} type={type} />;
}

function ConsultationDataField({ patientId, item, type }: BlockProps & { type: ConsultationDataType }) {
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
    const focus = () => document.activeElement === document.body && document.getElementById(id)?.focus();
    requestAnimationFrame(() => setTimeout(focus));
  }, [id]);

  const look = { title: type.name, titleColor: item.titleColor };
  if (type.is_health_parameters) {
    return (
      <Block {...look}>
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
    <Block {...look} inputId={id}>
      {type.is_icd10 ? (
        <Icd10Combobox id={id} value={text} {...events} />
      ) : (
        <ConsultationTextField id={id} text={text} onRequestTemplates={loadTemplates} {...events} />
      )}
    </Block>
  );
}
