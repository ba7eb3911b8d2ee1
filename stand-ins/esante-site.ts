/*
 * Plays a website whose pages open only after a sign-in in two steps. A request without a session
 * is redirected to the login page with its own address as "service"; the page posts the name and
 * password, reloads itself with "code" in its query, and so becomes the code form. The right code
 * earns a session cookie, and the browser goes on to "service". Codes and sessions live in memory,
 * separately for each call of esanteSite, and the returned arrays let the caller see what was
 * submitted and opened.
 */
import { randomInt, randomUUID } from 'node:crypto';
import type { Handler, StandInResponse } from './harness.ts';

interface Options {
  /** Who may sign in: the doctor's matricule and his password. */
  accounts: Readonly<Record<string, string>>;
  /** Delivers a code by e-mail. Without it, the page shows the code itself. */
  sendCode?(code: string): void;
}

const COOKIE = 'esante';
const SIGN_IN = '/ideosso/login';
const PORTAL = '/portal/fr/connexion-inscription-19-16.html';

/** The eHealth agency's website: its sign-in with a code, the shared care record and the vaccination record. */
export function esanteSite({ accounts, sendCode }: Options) {
  const sessions = new Set<string>();
  const codes = new Set<string>();
  /** What was sent with the sign-in form. */
  const signIns: { username: string; password: string }[] = [];
  /** The matricules of the patients whose record was opened. */
  const opened: string[] = [];

  const handler: Handler = ({ url, headers, body }) => {
    const { pathname: path, searchParams } = url;
    const service = searchParams.get('service') ?? '';
    if (path === `${SIGN_IN}/form`) {
      const given = JSON.parse(String(body));
      // Noted before the check, so refused attempts are in the list too.
      signIns.push(given);
      // The first test is needed for an unknown name sent without a password: both sides of the
      // comparison would be undefined and count as equal.
      if (!accounts[given.username] || accounts[given.username] !== given.password) return { status: 403 };
      // The upper bound is exclusive, so codes run from 100000 to 999999 and have six digits
      // without padding.
      const code = String(randomInt(100_000, 1_000_000));
      codes.add(code);
      sendCode?.(code);
      // With sendCode the answer is empty and the page reloads with "code=" and no value. The
      // parameter's presence is what selects the code form, so that step still works, only without
      // showing the code.
      return { body: sendCode ? '' : code };
    }
    if (path === `${SIGN_IN}/code`) {
      // Deleting tells whether the code was there and uses it up in the same step, so each code
      // opens one session.
      if (!codes.delete(String(body))) return { status: 403 };
      const session = randomUUID();
      sessions.add(session);
      // Kept when the browser ends, like a sign-in that lasts for the day.
      return { headers: { 'set-cookie': `${COOKIE}=${session}; Path=/; Max-Age=36000` } };
    }
    if (path === SIGN_IN) return page('eSanté', searchParams.has('code') ? codeForm(service) : loginForm);
    // The sign-in paths are answered above, since a visitor without a session must reach them; all
    // paths below need one. Without a cookie the id is empty, which matches none of the random
    // UUIDs.
    const isSignedIn = sessions.has(new RegExp(`${COOKIE}=([^;]*)`).exec(headers.cookie ?? '')?.[1] ?? '');
    if (!isSignedIn) {
      // The full address is passed on, query included, so a link straight to a patient's record
      // still leads there after the sign-in.
      const location = `${SIGN_IN}?${new URLSearchParams({ service: url.href })}`;
      return { status: 302, headers: { location } };
    }
    if (path === PORTAL)
      return page('Portail', `<a href="${url.origin}/dsp-ps/">Dossier de soins partagé</a>`);
    if (path.startsWith('/cve/')) return page('Carnet de vaccination', '<p>Carnet de vaccination</p>');
    if (path === '/dsp-ps/patient') {
      // Keeps digits only, so "12-34 5" is noted and shown as "12345", and no markup from the
      // query gets into the page.
      const matricule = (searchParams.get('ins') ?? '').replace(/\D/g, '');
      opened.push(matricule);
      return page('DSP', `<h1>${matricule}</h1><p>Le dossier de soins partagé de cette personne.</p>`);
    }
    if (path === '/dsp-ps/') return page('DSP', search);
    return undefined;
  };
  // These are the arrays the handler appends to, not copies, so a caller sees later entries as
  // well.
  return { handler, signIns, opened };
}

const page = (title: string, content: string): StandInResponse => ({
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: `<!doctype html><meta charset="utf-8"><title>${title}</title>
<style>body { font: 16px/1.5 system-ui; margin: 3rem } .away { display: none }</style>${content}`,
});

/**
 * The send button is enabled by a "keyup" event once both fields are filled; setting their values
 * from a script without such an event leaves it disabled.
 */
const loginForm = `<h1>Connexion eSanté</h1>
<ul><li id="hrefClassique"><a href="#Classique">Mot de passe</a></li>
<li id="hrefOttFort"><a href="#OttFort">Code à usage unique</a></li></ul>
<form id="ideossoLoginForm"><input type="hidden" name="service"><input type="hidden" id="authMode" name="authMode"></form>
<label>Matricule <input id="OttFortId"></label> <label>Mot de passe <input id="OttFortPassword" type="password"></label>
<label><input type="radio" id="mailOttFort"> par e-mail</label> <button id="OttFortSendButton" disabled>Envoyer</button>
<script>
  const $ = (id) => document.getElementById(id);
  // The page finishes some time after it is loaded.
  setTimeout(() => { document.querySelector('[name=service]').value = new URLSearchParams(location.search).get('service'); }, 300);
  document.querySelector('[href="#OttFort"]').onclick = (event) => {
    event.preventDefault();
    $('hrefOttFort').classList.add('active');
    $('authMode').value = 'OttFort';
  };
  addEventListener('keyup', () => { $('OttFortSendButton').disabled = !($('OttFortId').value && $('OttFortPassword').value); });
  $('OttFortSendButton').onclick = async () => {
    const body = JSON.stringify({ username: $('OttFortId').value, password: $('OttFortPassword').value });
    const answer = await fetch('${SIGN_IN}/form', { method: 'POST', body });
    if (answer.ok) location.search += '&code=' + await answer.text();
  };
</script>`;

/**
 * The address is placed inside a script, so "<" is written as an escape that JavaScript reads back
 * as the same character. Otherwise a "</script>" in it would end the script early.
 */
const codeForm = (service: string) => `<h1>Code reçu par e-mail</h1>
<p id="shown"></p><input id="OttFortCode"> <button id="OttFortConnexionButton" disabled>Connexion</button>
<script>
  const $ = (id) => document.getElementById(id);
  const shown = new URLSearchParams(location.search).get('code');
  if (shown) $('shown').textContent = 'Démonstration : le code est ' + shown + '.';
  $('OttFortCode').onkeyup = () => { $('OttFortConnexionButton').disabled = !$('OttFortCode').value; };
  $('OttFortConnexionButton').onclick = async () => {
    const answer = await fetch('${SIGN_IN}/code', { method: 'POST', body: $('OttFortCode').value });
    if (answer.ok) location.href = ${JSON.stringify(service).replaceAll('<', '\\u003c')};
  };
</script>`;

/**
 * The form stays hidden until the first button is clicked. Submitting asks the server nothing: the
 * browser itself puts in one row for whatever number was typed, replacing the previous row. Only
 * following its link sends a request, which is when the record counts as opened.
 */
const search = `<button id="menu_RUB_IDENTIERECHERCHE_FILTRE">Rechercher un patient</button>
<form class="away"><input name="critere.criteresIdentite.identite.identifiantsAlternatifs.insC">
<button type="submit">Rechercher</button></form>
<table id="table-gamlink-search-identite"><tbody><tr><td>Aucun résultat</td></tr></tbody></table>
<script>
  const form = document.querySelector('form');
  document.querySelector('button').onclick = () => form.classList.remove('away');
  form.onsubmit = (event) => {
    event.preventDefault();
    const matricule = form.querySelector('input').value;
    const row = document.createElement('tr');
    row.insertCell().textContent = matricule;
    const link = document.createElement('a');
    link.href = '/dsp-ps/patient?ins=' + matricule;
    link.innerHTML = '<i class="fa-check">Ouvrir</i>';
    row.insertCell().append(link);
    document.querySelector('tbody').replaceChildren(row);
  };
</script>`;
