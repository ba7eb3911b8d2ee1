/*
 * Draws two small pictures of the eSanté site, each a `SitePicture` with a heading and two fields,
 * where `isMarked` picks out the fields that matter. The texts go through `t`, and `about`
 * describes the picture as a whole.
 */
import { useTranslation } from 'react-i18next';
import { SiteField, SitePicture } from '../ui/pages/site-picture.tsx';

export function PasswordPicture() {
  const { t } = useTranslation();
  const about = t('esanteAutoLogin.passwordPicture', 'La page « Mon compte », avec « Mot de passe »');
  return (
    <SitePicture site="eSanté" about={about}>
      <text x="24" y="52">
        {t('esanteAutoLogin.account', 'Mon compte')}
      </text>
      <SiteField y={68} label={t('esanteAutoLogin.email', 'E-mail')} />
      <SiteField y={104} label={t('esanteAutoLogin.passwordShort', 'Mot de passe')} isMarked />
    </SitePicture>
  );
}

/**
 * Both fields are marked here, unlike in `PasswordPicture`, where the e-mail is only there for
 * orientation.
 */
export function SignInPicture() {
  const { t } = useTranslation();
  const about = t('esanteAutoLogin.signInPicture', 'La connexion par matricule et mot de passe');
  return (
    <SitePicture site="eSanté" about={about}>
      <text x="24" y="52">
        {t('esanteAutoLogin.connection', 'Connexion')}
      </text>
      <SiteField y={68} label={t('esanteAutoLogin.matricule', 'Matricule')} isMarked />
      <SiteField y={104} label={t('esanteAutoLogin.passwordShort', 'Mot de passe')} isMarked />
    </SitePicture>
  );
}
