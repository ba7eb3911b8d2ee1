/*
 * Turns one sample result and its person into the text of a laboratory XML file. The header
 * identifies the patient, the reference and the doctor, and the body holds a title entry followed
 * by one entry for each analysis. The values arrive already formatted and are passed on unchanged,
 * so the XML shows the same figures as the PDF page.
 */
import { localDay } from '#shared/dates.ts';
import { element, optional, withDeclaration } from '#shared/xml/write.ts';
import type { DemoResult } from './results.ts';

export interface DemoPerson {
  ssn: string;
  surname: string;
  name: string;
}

export function buildDemoLabResultXml(doctorCode: string, result: DemoResult, person: DemoPerson): string {
  // A result received on 5 March 2024 gives '2024', '03' and '05'. The specimen gets this same
  // local day, at a fixed 07:30.
  const [year, month, day] = localDay(result.receivedAt).split('-');
  const texts = (fields: Record<string, string | undefined>) =>
    Object.entries(fields).map(([name, text]) => optional(name, text));
  const header = texts({
    LaboFileFormatVersion: '1.0',
    SSNPatient: person.ssn,
    ReferenceNumber: result.ref,
    CodePhysicianUCM: doctorCode,
  });
  const body = [
    element('Sender', element('Organisation', texts({ OrganisationName: 'Laboratoire de démonstration' }))),
    element(
      'Patient',
      element('Person', texts({ LastName: person.surname.toUpperCase(), FirstName: person.name })),
    ),
    element('SpecimenDate', element('Date', null, { year, month, day, hour: '07', minute: '30' })),
    element('ExaminationStatus', result.status ?? 'Complet'),
    element('Result', texts({ Type: 'Title', Title: result.title, TitleLevel: '1' })),
    result.rows?.map(({ name, value, unit, reference, alarm }) =>
      element(
        'Result',
        texts({
          Type: 'Result',
          DescriptionInternal: name,
          ResultValue: value,
          Unit: unit,
          ReferenceValue: reference,
          Alarm: alarm,
        }),
      ),
    ),
  ];
  return withDeclaration(
    element('File', element('Record', [element('Header', header), element('Body', body)])),
  );
}
