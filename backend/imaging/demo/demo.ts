import { localDay, localMoment } from '#shared/dates.ts';
import type { DemoPractice } from '../../core/data/demo-practice.ts';
import { storeDocument } from '../../files/files.ts';
import { dicomFile } from '../dicom/write.ts';
import { drawXray } from './x-ray.ts';

const [WIDTH, HEIGHT] = [480, 360];

/** A dental X-ray with its three display states, at the patient who is listed first. */
export async function* seedDemo({ doctors: [here] }: DemoPractice): AsyncIterable<number> {
  const patient = here.db.get<{ id: number; surname: string; name: string }>`
    SELECT id, surname, name FROM patients WHERE no_matricule IS NOT 1 AND deleted_at IS NULL
    ORDER BY birth_date < date('now', '-58 years') DESC,
      (SELECT count(*) FROM consultation_data WHERE patient_id = patients.id) DESC, id`!;
  const taken = new Date(Date.now() - 3 * 24 * 3_600_000);
  const window = (lower: number, upper: number) => `[ZoomGray]\r\nLower=${lower}\r\nUpper=${upper}\r\n`;
  const bytes = dicomFile({
    '00080005 CS': 'ISO_IR 192',
    '00080016 UI': '1.2.840.10008.5.1.4.1.1.1.3',
    '00080018 UI': '2.25.1',
    '00080060 CS': 'IO',
    '00100010 PN': `${patient.surname}^${patient.name}`,
    '00180060 DS': '65',
    '00181150 IS': '120',
    '00181151 IS': '7',
    '00280002 US': 1,
    '00280004 CS': 'MONOCHROME2',
    '00280010 US': HEIGHT,
    '00280011 US': WIDTH,
    '00280100 US': 16,
    '00280101 US': 12,
    '00280102 US': 11,
    '00280103 US': 0,
    '00710010 LO': 'VUZO DBSWIN',
    '00711010 UT': window(0, 4095),
    '00711011 UT': window(300, 3600),
    '00711012 UT': `${window(700, 2900)}[ImageOperations]\r\n1=Invert\r\n`,
    '7FE00010 OW': new Uint8Array(drawXray(WIDTH, HEIGHT).buffer),
  });
  await storeDocument(here, {
    source: 'dbswin',
    parts: [{ name: `Radiographie — ${localDay(taken)}.dcm`, bytes }],
    patient: patient.id,
    details: { createdAt: localMoment(taken) },
    isImport: true,
  });
  yield 1;
}
