/*
 * Defines the input fields of a general pathology request. The shared pathologyFields come first,
 * followed by the specimen, the organ and side, the clinical information and ticks for what is
 * attached. Checking is left to samplingTimeProblems, which comes from the same shared module as
 * those first fields.
 */
import { text, verbatim } from '../../../screen-text.ts';
import { area, flag, line } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';
import { clearable } from '../../forms/request-fields.ts';
import { clinicalInformation, fixations, pathologyFields, samplingTimeProblems } from '../sample-fields.ts';

/**
 * biopsie and pieceOperatoire offer the same fixations list but are separate fields, so a request
 * can hold a value for both. Among the fields added here, renseignementsCliniques is the one
 * marked as required.
 */
export const form: FormDef = {
  fields: [
    ...pathologyFields,
    clearable('biopsie', text('demandeAnapathGeneralModal.biopsie', 'Biopsie'), {
      options: fixations,
      meaning: 'Biopsy',
    }),
    clearable('pieceOperatoire', text('demandeAnapathGeneralModal.pieceOperatoire', 'Pièce opératoire'), {
      options: fixations,
      meaning: 'Surgical specimen',
    }),
    line('organeLateralite', text('demandeAnapathGeneralModal.organeLateralite', 'Organe et latéralité'), {
      heading: text('demandeAnapathGeneralModal.renseignements', 'Renseignements'),
      meaning: 'Organ and side',
    }),
    area('renseignementsCliniques', clinicalInformation, {
      isRequired: true,
      rows: [4, 14],
      meaning: 'Clinical information',
    }),
    flag('annexeCd', verbatim('CD'), {
      heading: text('demandeAnapathGeneralModal.enAnnexe', 'En annexe'),
      isHalf: true,
      meaning: 'Attached: CD',
    }),
    flag('annexeRadiologie', text('demandeAnapathGeneralModal.annexeRadiologie', 'Radiologie'), {
      meaning: 'Radiology',
    }),
    flag('annexePhoto', text('demandeAnapathGeneralModal.annexePhoto', 'Photos'), {
      isHalf: true,
      meaning: 'Photos',
    }),
    flag('annexeRapports', text('demandeAnapathGeneralModal.annexeRapports', 'Rapports'), {
      meaning: 'Reports',
    }),
  ],
  problems: samplingTimeProblems,
};
