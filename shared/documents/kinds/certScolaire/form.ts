/*
 * Describes the form of the school certificate: its fields, when each can be used and how a stored
 * row sets its switches. The incapacity flags decide whether the period and the permission to go
 * out are enabled, and two more switches enable the free text and the consultation fields. Those
 * two have no column of their own in layout.ts, so `read` works them out from the values they
 * govern.
 */
import { text } from '../../../screen-text.ts';
import {
  day,
  extension,
  flag,
  from,
  fromHour,
  issued,
  line,
  mayGoOut,
  today,
  toHour,
  until,
} from '../../forms/fields.ts';
import type { FormDef, FormState } from '../../forms/form-def.ts';

/**
 * The form shows the flags in this order, and the first carries the heading for the group. Being
 * in this list also makes a flag enable the period, so a new kind of incapacity needs no change
 * there.
 */
const incapacities = [
  flag('isIncapWork', text('certificateScolareModal.work', 'Travail'), {
    heading: text('certificateScolareModal.incapacity', 'Incapacité'),
    isHalf: true,
    meaning: 'Unfit for work',
  }),
  flag('isIncapSchool', text('certificateScolareModal.school', 'École'), {
    meaning: 'Unfit for school',
  }),
  flag('isIncapSport', text('certificateScolareModal.sport', 'Sport'), {
    isHalf: true,
    meaning: 'Unfit for sport',
  }),
  flag('isIncapCreche', text('certificateScolareModal.creche', 'Crèche'), {
    meaning: 'Unfit for the crèche',
  }),
  flag('isIncapPrecoce', text('certificateScolareModal.precoce', 'Précoce'), {
    isHalf: true,
    meaning: 'Unfit for early education (précoce)',
  }),
  flag('isIncapMaisonRelais', text('certificateScolareModal.maisonRelais', 'Maison relais'), {
    meaning: 'Unfit for the maison relais (after-school care)',
  }),
  flag('isOtherActive', text('certificateScolareModal.other', 'Autre')),
];

/**
 * Shared by the first and the last day, which are therefore enabled, required and preset alike.
 * `sortieAutorisee` borrows only the condition.
 */
const period = {
  initial: today,
  isRequired: true,
  // One flag is enough, "Autre" included. With none set there is no absence to date.
  enabledIf: (state: FormState) => incapacities.some(({ name }) => state[name]),
};
/**
 * Spread into the date and both hours, so the three are enabled together.
 */
const consultation = { enabledIf: (state: FormState) => state.isConsultationActive };
/**
 * Null, undefined and text made of spaces count as empty.
 */
const isFilled = (value: unknown) => !!String(value ?? '').trim();

export const form: FormDef = {
  fields: [
    issued(),
    ...incapacities,
    line('other', text('certificateScolareModal.otherInputPlaceholder', 'Autre activité'), {
      enabledIf: (state) => state.isOtherActive,
      isRequired: true,
      meaning: 'Unfit for something else: what',
    }),
    day('fromDate', from, { ...period, isHalf: true, means: 'nearest', meaning: 'First day of the absence' }),
    day('toDate', until, {
      ...period,
      means: 'next',
      after: 'fromDate',
      isEnd: true,
      meaning: 'Last day of the absence',
    }),
    flag('sortieAutorisee', mayGoOut, {
      enabledIf: period.enabledIf,
      meaning: 'The patient is allowed to go out',
    }),
    flag('reasonMaladie', text('certificateScolareModal.maladie', 'Maladie'), {
      heading: text('certificateScolareModal.reason', 'Motif'),
      isHalf: true,
      meaning: 'Reason: illness',
    }),
    flag('reasonAccident', text('certificateScolareModal.accident', 'Accident'), {
      meaning: 'Reason: accident',
    }),
    flag('reasonProlongation', extension, { meaning: 'Extension of a previous certificate' }),
    flag('isConsultationActive', text('certificateScolareModal.consultation', 'Présence en consultation'), {
      heading: text('certificateScolareModal.more', 'Autres mentions'),
    }),
    day('consultationDate', text('certificateScolareModal.consultationDate', 'Date de la consultation'), {
      ...consultation,
      means: 'lastOrSoon',
      isPassing: true,
      initial: today,
      isRequired: true,
      meaning: 'Date of the consultation (certificate of presence at a consultation)',
    }),
    line('consultationFromHour', fromHour, {
      ...consultation,
      placeholder: 'HH:mm',
      isHalf: true,
      meaning: 'Consultation from (time, HH:mm)',
    }),
    line('consultationToHour', toHour, {
      ...consultation,
      placeholder: 'HH:mm',
      meaning: 'Consultation until (time, HH:mm)',
    }),
  ],
  // A stored `other` of "piscine" turns on its switch, and a consultation date turns on the other.
  // Hours stored without a date don't.
  read: (row) => ({
    isOtherActive: isFilled(row.other),
    isConsultationActive: isFilled(row.consultation_date),
  }),
};
