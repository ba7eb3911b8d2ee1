/** The training video's address: the one outside page that the screens may embed. Null if unset or not a web address. */
export function trainingVideo(): URL | null {
  const address = process.env.VUZO_TRAINING_VIDEO ?? '';
  return /^https?:/.test(address) && URL.canParse(address) ? new URL(address) : null;
}
