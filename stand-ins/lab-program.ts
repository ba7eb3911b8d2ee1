import { appendFileSync, mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface SentResult {
  matricule: string;
  surname?: string;
  name?: string;
  reference?: string;
  laboratory?: string;
  status?: 'Partiel' | 'Complet' | 'Corrigé' | 'Final';
  title?: string;
  /** Null for a report without values, as radiologists send. */
  analysis?: string | null;
  /** Of the analysis. Below 12 it carries an alarm. */
  value?: number | string;
  /** The germ that grew, for a bacteriology. */
  culture?: string;
}

type Part = 'pdf' | 'xml';

/** The laboratories' delivery program: it drops a result's PDF and XML into a folder, in the ways that real ones do. */
export function labProgram(folder: string) {
  mkdirSync(folder, { recursive: true });
  const pathOf = (stem: string, part: Part) => join(folder, `${stem}.${part}`);
  return {
    /** Writes the files in place, over those of an earlier version. */
    deliver(stem: string, result: SentResult, parts: Part[] = ['pdf', 'xml']): void {
      for (const part of parts) writeFileSync(pathOf(stem, part), resultFiles(result)[part]);
    },

    /** Writes the XML and half the PDF, then stalls. Returns the function that writes the rest. */
    deliverHalf(stem: string, result: SentResult): () => void {
      const { pdf, xml } = resultFiles(result);
      writeFileSync(pathOf(stem, 'xml'), xml);
      writeFileSync(pathOf(stem, 'pdf'), pdf.subarray(0, 200));
      return () => appendFileSync(pathOf(stem, 'pdf'), pdf.subarray(200));
    },

    /** Writes the files under temporary names. Returns the function that renames them. */
    deliverByRename(stem: string, result: SentResult): () => void {
      const parts = ['pdf', 'xml'] as const;
      for (const part of parts) writeFileSync(`${pathOf(stem, part)}.tmp`, resultFiles(result)[part]);
      return () => {
        for (const part of parts) renameSync(`${pathOf(stem, part)}.tmp`, pathOf(stem, part));
      };
    },
  };
}

export function resultFiles(result: SentResult): Record<Part, Buffer> {
  const { matricule, surname = 'MULLER', name = 'Élise', reference = 'R-1' } = result;
  const { laboratory = "Laboratoire d'essai" } = result;
  const { status = 'Complet', title = 'HEMATOLOGIE', analysis = 'Hémoglobine', value = 13.5 } = result;
  const { culture } = result;
  const xml = `<?xml version="1.0" encoding="ISO-8859-1"?>
<File><Record>
  <Header><LaboFileFormatVersion>1.0</LaboFileFormatVersion><SSNPatient>${matricule}</SSNPatient></Header>
  <Body>
    <Sender><Organisation><OrganisationName>${laboratory}</OrganisationName></Organisation></Sender>
    <Patient><Person><LastName>${surname}</LastName><FirstName>${name}</FirstName></Person></Patient>
    <ExaminationDate><Date year="2026" month="03" day="05"/></ExaminationDate>
    <ReferenceNumber>${reference}</ReferenceNumber><ExaminationStatus>${status}</ExaminationStatus>
  </Body>
  <Result><Title>${title}</Title></Result>
  ${
    analysis === null
      ? ''
      : `<Result>
    <DescriptionInternal>${analysis}</DescriptionInternal><ResultValue>${value}</ResultValue><Unit>g/dl</Unit>
    <ReferenceValue>12 - 16</ReferenceValue><Alarm>${Number(value) < 12 ? 'L' : ''}</Alarm>
    <PrecedingValue>12.8</PrecedingValue><PrecedingDate><Date year="2025" month="09" day="12"/></PrecedingDate>
  </Result>
  <Result><DescriptionInternal>Leucocytes</DescriptionInternal><ResultValue>6.4</ResultValue><Unit>G/l</Unit></Result>`
  }
  ${culture ? `<Bacteriology><Title>Urines</Title><Culture><CultureName>${culture}</CultureName></Culture></Bacteriology>` : ''}
</Record></File>
`;
  return {
    pdf: pdfOf(`${surname} ${matricule} ${reference} ${title}: ${analysis ?? ''} ${value} ${culture ?? ''}`),
    xml: Buffer.from(xml, 'latin1'),
  };
}

/** A valid PDF of one page with one line. */
function pdfOf(line: string): Buffer {
  const content = `BT /F 14 Tf 60 760 Td (${line}) Tj ET`;
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    `<</Length ${content.length}>>\nstream\n${content}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ];
  let body = '%PDF-1.4\n';
  let table = 'xref\n0 6\n0000000000 65535 f \n';
  for (const [index, object] of objects.entries()) {
    table += `${String(body.length).padStart(10, '0')} 00000 n \n`;
    body += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  return Buffer.from(
    `${body}${table}trailer\n<</Size 6/Root 1 0 R>>\nstartxref\n${body.length}\n%%EOF\n`,
    'latin1',
  );
}
