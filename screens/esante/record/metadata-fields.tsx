/*
 * Prepares and edits the metadata sent along with a document. `initialMetadata` gives the starting
 * values, from a replaced document where there is one, and `MetadataFields` then shows them and
 * reports each edit as a complete new object through `onChange`. Every edit passes through
 * `change`, which puts back the fixed codes as soon as the result counts as a patient summary. The
 * component keeps no copy, so what it shows is what the owner holds.
 */
import { TextInput } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import {
  type DspCodeOption,
  type DspCodeSystemOptions,
  dspClassOptions,
  dspConfidentialityOptions,
  dspFormatOptions,
  dspTypeOptions,
} from '#shared/esante/codes.ts';
import { type DspCode, type DspDocumentMetadata, summaryMetadata } from '#shared/esante/submission.ts';
import { isPatientSummary } from '#shared/esante/upload-rules.ts';
import { ChoiceField } from '../../ui/forms/choice-field.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import type { ListedDocument } from './documents-panel.tsx';

/**
 * Turns an option of a code list into the form the metadata uses. The label is always the list's
 * own, so words that came with a replaced document are not carried over.
 */
const codeOf = (option: DspCodeOption): DspCode => ({
  code: option.code,
  codingScheme: option.scheme,
  displayName: option.baseLabel,
  language: 'fr-LU',
});
/**
 * A missing code, or one the list does not know, gives way to the fallback: with no replaced
 * document, the class is looked up as undefined and ends as "35". The `!` relies on each fallback
 * being in its list; otherwise `codeOf` would throw.
 */
const found = (options: DspCodeSystemOptions, code: string | undefined, fallback: string): DspCode =>
  codeOf((options.findOptionByCode(code) ?? options.findOptionByCode(fallback))!);

/** A new document is a consultation's letter, unless it replaces another one. */
export const initialMetadata = (replaced: ListedDocument | null): DspDocumentMetadata => ({
  documentTitle: replaced?.title ?? '',
  documentLanguage: replaced?.languageCode ?? 'fr-LU',
  documentClassCode: found(dspClassOptions, replaced?.classCode, '35'),
  documentTypeCode: found(dspTypeOptions, replaced?.typeCode, '11488-4'),
  documentConfidentialityCode: found(dspConfidentialityOptions, replaced?.confidentialityCode, 'N'),
  documentFormatCode: summaryMetadata.documentFormatCode,
});

interface Props {
  metadata: DspDocumentMetadata;
  onChange(metadata: DspDocumentMetadata): void;
  /** A composed document has the format of its level. */
  hasFormat?: boolean;
}

export function MetadataFields({ metadata, onChange, hasFormat = true }: Props) {
  const { t, i18n } = useTranslation();
  const isSummary = isPatientSummary(metadata);
  const change = (changes: Partial<DspDocumentMetadata>) => {
    // The test has to look at the result of the edit and not at the current metadata, because the
    // edit itself may turn the document into a summary. Then only the title and the language
    // survive from what was entered.
    const next = { ...metadata, ...changes };
    const { documentTitle, documentLanguage } = next;
    // The codes of a summary are fixed.
    onChange(isPatientSummary(next) ? { ...summaryMetadata, documentTitle, documentLanguage } : next);
  };
  // Builds one code field for the metadata entry called `name`, which also says where the choice
  // is written back.
  const code = (
    label: string,
    name: 'documentClassCode' | 'documentTypeCode' | 'documentConfidentialityCode' | 'documentFormatCode',
    options: DspCodeSystemOptions,
  ) => {
    const { code, codingScheme } = metadata[name];
    // Looked up by code and system together, as the same code may exist in several systems. If
    // nothing is found, the field shows no choice, but the metadata keeps its code until another
    // is chosen.
    const chosen = options.findOptionByCode(code, codingScheme);
    // On a summary, the type is the one code left open. If it were locked with the others, no code
    // could be changed any more and the document would have to stay a summary.
    return (
      <ChoiceField
        label={label}
        // The code lists explain themselves in English only.
        description={i18n.language === 'en' && chosen?.description}
        disabled={isSummary && name !== 'documentTypeCode'}
        nothingFoundMessage={t('dsp.noMatch', 'Rien ne correspond')}
        data={options.selectData.map(({ value, label }) => ({ value, label }))}
        value={chosen?.key ?? null}
        onChoose={(key) => {
          // A key that matches no option changes nothing, so a code is replaced but never emptied.
          const option = options.getOptionByValue(key);
          if (option) change({ [name]: codeOf(option) });
        }}
      />
    );
  };
  // The title is required and takes the focus, while the language may be left empty. Without
  // `hasFormat`, null holds the second place in the last row.
  return (
    <>
      <FormRow spans={[8, 4]}>
        <TextInput
          required
          autoFocus
          label={t('dsp.documentTitle', 'Titre du document')}
          value={metadata.documentTitle}
          onChange={(event) => change({ documentTitle: event.currentTarget.value })}
        />
        <TextInput
          label={t('dsp.documentLanguage', 'Langue du document')}
          value={metadata.documentLanguage}
          onChange={(event) => change({ documentLanguage: event.currentTarget.value })}
        />
      </FormRow>
      <FormRow spans={[6, 6]}>
        {code(t('dsp.type', 'Type'), 'documentTypeCode', dspTypeOptions)}
        {code(t('dsp.class', 'Classe'), 'documentClassCode', dspClassOptions)}
      </FormRow>
      <FormRow spans={[6, 6]}>
        {code(
          t('dsp.confidentiality', 'Confidentialité'),
          'documentConfidentialityCode',
          dspConfidentialityOptions,
        )}
        {hasFormat ? code(t('dsp.format', 'Format'), 'documentFormatCode', dspFormatOptions) : null}
      </FormRow>
    </>
  );
}
