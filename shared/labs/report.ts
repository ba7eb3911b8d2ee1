import { compactMatricule } from '../patients/matricule.ts';
import { decodeText } from '../text.ts';
import { parseXmlTree } from '../xml/tree.ts';
import { allBelow, dateBelow, firstBelow, type Parent, textBelow } from './elements.ts';
import { printedLabDate } from './layout.ts';
import { personOfReport } from './person.ts';
import { type LabResultSection, readSections } from './sections.ts';

export interface LabAddress {
  street?: string;
  zipCode?: string;
  town?: string;
}
export interface LabPerson {
  lastName?: string;
  firstName?: string;
}

/** A laboratory's report. Dates are "2026-03-05" or "2026-03-05T07:30", in the laboratory's time. */
export interface LabReport {
  /** The distinct matricules of the document's records. There is one, unless the sender mixed several patients. */
  matricules: string[];
  patient: LabPerson & LabAddress & { phone?: string };
  laboratory: LabAddress & {
    code?: string;
    name?: string;
    contact: LabPerson & { function?: string };
    phone?: string;
    email?: string;
  };
  doctor: LabPerson & LabAddress & { name?: string };
  examinationDate?: string;
  specimenDate?: string;
  prescriptionDate?: string;
  referenceNumber?: string;
  /** Some senders put their reference into the header. It identifies the report, but isn't shown. */
  headerReference?: string;
  status?: string;
  recordComments?: string;
  sections: LabResultSection[];
  /** For a document with several records: each by itself, with its own dates. */
  records?: LabReport[];
}

/** Reads a lab result XML, as text or as its stored bytes. Returns null if it is malformed or has a DOCTYPE. */
export function readLabReport(xml: string | Uint8Array): LabReport | null {
  let document: Parent;
  try {
    document = parseXmlTree(typeof xml === 'string' ? xml : decodeText(xml));
  } catch {
    return null;
  }
  const records = allBelow(document, 'Record').map(reportOf);
  const report = { ...reportOf(document), ...(records.length > 1 && { records }) };
  if (personOfReport(report)) return report;
  // Several persons: each section says whose it is.
  return { ...report, patient: {}, sections: records.flatMap(sectionsWithPerson) };
}

function sectionsWithPerson({ patient, matricules, examinationDate, sections }: LabReport) {
  const name = [patient.lastName, patient.firstName].filter(Boolean).join(' ');
  const person = [name, ...matricules].filter(Boolean).join(' ') || 'Patient non indiqué';
  const heading = [person, printedLabDate(examinationDate)].filter(Boolean).join(', ');
  return sections.map((section) => ({
    ...section,
    person: name || person,
    titleHierarchy: [heading, ...section.titleHierarchy],
  }));
}

function reportOf(document: Parent): LabReport {
  const body = firstBelow(document, 'Body');
  const patient = firstBelow(body, 'Patient', 'Person');
  const sender = firstBelow(body, 'Sender', 'Organisation');
  const destination = firstBelow(body, 'Destination', 'Organisation');
  const matricules = allBelow(document, 'Header').flatMap(
    (header) => compactMatricule(textBelow(header, 'SSNPatient') ?? '') || [],
  );
  return {
    matricules: [...new Set(matricules)],
    patient: {
      ...readPerson(patient),
      ...readAddress(patient),
      phone: textBelow(patient, 'Phone'),
    },
    laboratory: {
      code: textBelow(document, 'Header', 'CodeLabUCM'),
      name: textBelow(sender, 'OrganisationName'),
      contact: {
        ...readPerson(firstBelow(sender, 'ContactPerson')),
        function: textBelow(sender, 'ContactPerson', 'Function'),
      },
      ...readAddress(sender),
      phone: textBelow(sender, 'phone') ?? textBelow(sender, 'Phone'),
      email: textBelow(sender, 'EMail'),
    },
    doctor: {
      name: textBelow(destination, 'OrganisationName'),
      ...readPerson(firstBelow(destination, 'ContactPerson')),
      ...readAddress(destination),
    },
    examinationDate: dateBelow(body, 'ExaminationDate'),
    specimenDate: dateBelow(body, 'SpecimenDate'),
    prescriptionDate: dateBelow(body, 'PrescriptionDate'),
    referenceNumber: textBelow(body, 'ReferenceNumber'),
    headerReference: textBelow(document, 'Header', 'ReferenceNumber'),
    status: textBelow(body, 'ExaminationStatus'),
    recordComments: textBelow(body, 'RecordComments'),
    sections: readSections(document),
  };
}

const readPerson = (person: Parent): LabPerson => ({
  lastName: textBelow(person, 'LastName'),
  firstName: textBelow(person, 'FirstName'),
});

const readAddress = (owner: Parent): LabAddress => ({
  street: textBelow(owner, 'Address', 'Street'),
  zipCode: textBelow(owner, 'Address', 'ZipCode'),
  town: textBelow(owner, 'Address', 'Town'),
});
