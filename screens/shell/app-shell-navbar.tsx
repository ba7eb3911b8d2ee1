/*
 * Feeds the rail with the pages on offer, the account's colours as CSS variables, and the avatar
 * at its top or bottom. Until the look has been answered, the rail is drawn with no colours of its
 * own and no avatar.
 */
import { isLightColor } from '@mantine/core';
import type { CSSProperties } from 'react';
import { useAnswer } from '../data/operations.ts';
import { useInstallation, usePages } from './context.ts';
import { DoctorAvatar } from './doctor-avatar.tsx';
import { railNotices } from './extension-points.ts';
import { Slots } from './extensions.tsx';
import { isOffered } from './page.ts';
import { Rail } from './rail.tsx';

/** A highlight that works on a background of any colour. */
const wash = 'color-mix(in srgb, currentcolor 18%, transparent)';

/** The rail of a doctor's account, in the colours that he chose. */
export function AppShellNavbar() {
  const installation = useInstallation();
  const { data: look } = useAnswer('get-navbar-personalization', {});
  const pages = usePages().filter(
    (page) => page.rail && !page.rail.onlyAtStart && isOffered(page, installation),
  );
  // Without a bar colour none of the variables is set, even if others were chosen. With a white
  // bar and no icon colour, isLightColor is true and the text becomes black.
  const colors = look?.navbarBg && {
    '--rail-ground': look.navbarBg,
    '--rail-text': look.navbarIconColor || (isLightColor(look.navbarBg) ? 'black' : 'white'),
    '--rail-active-ground': look.navbarActiveBg || wash,
    '--rail-hover-ground': wash,
  };
  const avatar = look && <DoctorAvatar look={look} />;
  return (
    <Rail
      pages={pages}
      style={(colors || {}) as CSSProperties}
      top={look?.avatarPosition === 'top' && avatar}
      bottom={
        <>
          <Slots point={railNotices} props={{}} />
          {look?.avatarPosition === 'bottom' && avatar}
        </>
      }
    />
  );
}
