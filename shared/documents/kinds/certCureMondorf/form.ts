/*
 * Declares the input form of the Mondorf cure certificate as plain data, with no logic of its own.
 * It holds an issue date, four separate check boxes for the type of cure, one line and six text
 * areas. The field names are the keys that page.ts looks up in the row's data, so renaming one
 * here without renaming it there leaves that part of the printed sheet empty.
 */
import { text } from '../../../screen-text.ts';
import { area, flag, issued, line, noMatricule, profession } from '../../forms/fields.ts';
import type { FormDef } from '../../forms/form-def.ts';

/**
 * A heading belongs to the field that opens its group: the first cure box carries the one for the
 * cures, and the profession line the one for the medical part. If another field is moved to the
 * front of a group, the heading has to move with it. The cure boxes are independent flags, so none
 * or several of them may be ticked.
 */
export const form: FormDef = {
  fields: [
    issued(),
    flag(
      'cureRhumatismes',
      text('certificateCureMondorfModal.cureRhumatismes', 'Rhumatismes et rééducation'),
      {
        heading: text('certificateCureMondorfModal.cureType', 'Type de cure'),
        meaning: 'Cure: rheumatism and rehabilitation',
      },
    ),
    flag(
      'cureStaseLymphoVeineuse',
      text('certificateCureMondorfModal.cureStaseLymphoVeineuse', 'Stase lympho-veineuse'),
      { meaning: 'Cure: lympho-venous stasis' },
    ),
    flag(
      'cureVoiesRespiratoires',
      text('certificateCureMondorfModal.cureVoiesRespiratoires', 'Voies respiratoires'),
      { meaning: 'Cure: respiratory tract' },
    ),
    flag(
      'cureFoieVoiesDigestives',
      text('certificateCureMondorfModal.cureFoieVoiesDigestives', 'Foie et voies digestives'),
      { meaning: 'Cure: liver and digestive tract' },
    ),
    line('profession', profession, {
      heading: text('certificateCureMondorfModal.medicalSection', 'Renseignements'),
      meaning: 'The patient’s profession',
    }),
    area('pathologie', text('certificateCureMondorfModal.pathologie', 'Pathologie'), {
      meaning: 'The condition the cure is for',
    }),
    area('symptomes', text('certificateCureMondorfModal.symptomes', 'Symptômes'), { meaning: 'Symptoms' }),
    area('therapie', text('certificateCureMondorfModal.therapie', 'Thérapie'), { meaning: 'Therapy so far' }),
    area(
      'antecedentsMedicaux',
      text('certificateCureMondorfModal.antecedentsMedicaux', 'Antécédents médicaux'),
      { meaning: 'Medical history' },
    ),
    area(
      'antecedentsChirurgicaux',
      text('certificateCureMondorfModal.antecedentsChirurgicaux', 'Antécédents chirurgicaux'),
      { meaning: 'Surgical history' },
    ),
    area('traitement', text('certificateCureMondorfModal.traitement', 'Traitement actuel'), {
      meaning: 'Current treatment',
    }),
  ],
  notice: noMatricule,
};
