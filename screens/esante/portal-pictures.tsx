import { useTranslation } from 'react-i18next';

/** What the doctor looks for on the portal, drawn simply: the real page changes now and then. */
export function PasswordPicture() {
  const { t } = useTranslation();
  const about = t('esanteAutoLogin.passwordPicture', 'La page « Mon compte », avec « Mot de passe »');
  return (
    <Picture about={about}>
      <text x="24" y="52">
        {t('esanteAutoLogin.account', 'Mon compte')}
      </text>
      <Field y={68} label={t('esanteAutoLogin.email', 'E-mail')} />
      <Field y={104} label={t('esanteAutoLogin.passwordShort', 'Mot de passe')} isMarked />
    </Picture>
  );
}

export function SignInPicture() {
  const { t } = useTranslation();
  const about = t('esanteAutoLogin.signInPicture', 'La connexion par matricule et mot de passe');
  return (
    <Picture about={about}>
      <text x="24" y="52">
        {t('esanteAutoLogin.connection', 'Connexion')}
      </text>
      <Field y={68} label={t('esanteAutoLogin.matricule', 'Matricule')} isMarked />
      <Field y={104} label={t('esanteAutoLogin.passwordShort', 'Mot de passe')} isMarked />
    </Picture>
  );
}

const line = 'var(--mantine-color-default-border)';

const Picture = ({ about, children }: { about: string; children: React.ReactNode }) => (
  <svg
    role="img"
    aria-label={about}
    viewBox="0 0 320 148"
    width="320"
    style={{ display: 'block', fontSize: 13, fill: 'currentColor' }}
  >
    <rect x="0.5" y="0.5" width="319" height="147" rx="6" fill="none" stroke={line} />
    <path d="M0 26H320" stroke={line} />
    <text x="12" y="18" opacity="0.7">
      eSanté
    </text>
    {children}
  </svg>
);

const Field = ({ y, label, isMarked }: { y: number; label: string; isMarked?: boolean }) => (
  <>
    <text x="24" y={y + 18}>
      {label}
    </text>
    <rect
      x="140"
      y={y}
      width="156"
      height="26"
      rx="4"
      fill="none"
      stroke={isMarked ? 'var(--mantine-primary-color-filled)' : line}
      strokeWidth={isMarked ? 2 : 1}
    />
  </>
);
