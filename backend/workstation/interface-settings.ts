import { z } from 'zod';
import { doctorSetting } from '../db/doctor-setting.ts';

const color = z.string().regex(/^(#[\da-f]{6})?$/i);

/** The colours of a doctor's rail. An empty text means the theme's default. */
const navbarPersonalization = z.object({
  navbarBg: color,
  navbarIconColor: color,
  navbarActiveBg: color,
  avatarPosition: z.enum(['top', 'bottom']),
  avatarPhoto: z
    .string()
    .max(100_000)
    .regex(/^(data:image\/jpeg;base64,[\w+/=]+)?$/),
  displayName: z.string().trim().max(60),
});

const [getPersonalization, savePersonalization] = doctorSetting(
  'navbar-personalization',
  navbarPersonalization,
  {
    navbarBg: '',
    navbarIconColor: '',
    navbarActiveBg: '',
    avatarPosition: 'bottom',
    avatarPhoto: '',
    displayName: '',
  },
);

/** Where "/" leads. Null means the edition's default. */
const [getMainPage, saveMainPage] = doctorSetting(
  'main-page',
  z.enum(['calendar', 'dossier', 'invoice']).nullable(),
  null,
);

/** How often an external calendar feed is read, in minutes, and whether both agendas are used. */
const [getIcsRefresh, saveIcsRefresh] = doctorSetting('calendar-ics-refresh', z.number().positive(), 5);
const [getIcsBoth, saveIcsBoth] = doctorSetting('calendar-ics-lite-and-full', z.string().nullable(), null);

const [getIsNewCnsFormat, saveIsNewCnsFormat] = doctorSetting(
  'is-new-cns-format',
  z.boolean().nullable(),
  null,
);

export const interfaceSettingsOperations = {
  'get-calendar-ics-refresh': getIcsRefresh,
  'save-calendar-ics-refresh': saveIcsRefresh,
  'get-calendar-ics-lite-and-full': getIcsBoth,
  'save-calendar-ics-lite-and-full': saveIcsBoth,
  'get-is-new-cns-format': getIsNewCnsFormat,
  'save-is-new-cns-format': saveIsNewCnsFormat,
  'get-navbar-personalization': getPersonalization,
  'save-navbar-personalization': savePersonalization,
  'get-main-page': getMainPage,
  'save-main-page': saveMainPage,
};
