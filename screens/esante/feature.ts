import { IconLogin2 } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

export const esante = defineFeature({
  pages: [
    {
      path: '/misc/esante-auto-login',
      title: text('esanteAutoLogin.tileTitle', 'Connexion eSanté automatique'),
      icon: IconLogin2,
      group: hubGroups.trial,
      about: text('about.esante', 'Vuzo s’identifie à votre place'),
      under: '/misc/experimental',
      shownTo: (_, hasPage) => hasPage('/misc/dsp'),
      needs: 'settings.access',
      order: 250,
      load: async () => (await import('./auto-login-page.tsx')).EsanteAutoLoginPage,
    },
  ],
});
