/*
 * Declares two settings of a doctor, the look of his rail and his start page, each with a zod
 * schema and a default. The read and save halves of each pair become the operations exported at
 * the end.
 */
import { z } from 'zod';
import { doctorSetting } from '../core/doctor-setting.ts';

/**
 * Takes an empty text or a hash with exactly six hex digits in either case: "#1a2B3c" passes,
 * "#fff" does not.
 */
const color = z.string().regex(/^(#[\da-f]{6})?$/i);

/** How a doctor's rail looks; empty texts leave it to the theme. */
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

/** Where "/" leads; nothing leaves it to the edition. */
const [getMainPage, saveMainPage] = doctorSetting(
  'main-page',
  z.enum(['calendar', 'dossier', 'invoice']).nullable(),
  null,
);

export const interfaceSettingsOperations = {
  'get-navbar-personalization': getPersonalization,
  'save-navbar-personalization': savePersonalization,
  'get-main-page': getMainPage,
  'save-main-page': saveMainPage,
};
