/*
 * Lists what was typed in an unsaved visit as copyable texts, one for each consultation data type
 * that has any.
 */
import { useTranslation } from 'react-i18next';
import { useSlice } from '../../data/observable.ts';
import { measuresLine } from '../../ui/measures-line.ts';
import { TextToCopy } from '../../ui/text-to-copy.tsx';
import { useRecordData, useRecordStore } from '../store/record.ts';

/** The visit that was being written for a patient whose card is gone. */
export function VisitWithoutCard({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const types = useRecordData(patientId, true).data?.consultationDataTypes ?? [];
  const texts = useSlice(useRecordStore(patientId).visit, (state) => state.texts);
  // A type whose text is missing or blank yields undefined or an empty string, which React renders
  // as nothing. Health parameters are stored differently and need measuresLine to become readable.
  return types.map(({ id, name, is_health_parameters }) => {
    const text = texts[id]?.trim();
    return (
      text && (
        <TextToCopy key={id} title={name} text={is_health_parameters ? measuresLine(text, { t }) : text} />
      )
    );
  });
}
