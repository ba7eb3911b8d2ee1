import { createContext, useContext } from 'react';
import { decidePermission, type Permission } from '#shared/permissions.ts';
import type { Installation, Page } from './page.ts';

export const PagesContext = createContext<readonly Page[]>([]);
export const usePages = (): readonly Page[] => useContext(PagesContext);

/** Whether a page exists, for controls that only serve another feature. */
export const useHasPage = (path: string): boolean => usePages().some((page) => page.path === path);

export const InstallationContext = createContext<Installation | null>(null);
/** What this installation is, whose account the window has open, and who signed in. */
export function useInstallation(): Installation {
  const installation = useContext(InstallationContext);
  if (!installation) throw new Error('useInstallation must be used within the application frame');
  return installation;
}

/** Returns a function that names a doctor, by his code if this computer knows no name. */
export function useDoctorName(): (code: string) => string {
  const { doctors } = useInstallation();
  return (code) => doctors.find(({ codePrestataire }) => codePrestataire === code)?.name || code;
}

/** Whether the signed-in user holds a permission. Don't offer what would be refused. */
export const usePermission = (right: Permission): boolean => decidePermission(right, useInstallation().user);
