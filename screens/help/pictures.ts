/** The pictures of the articles' steps, which `npm run help` takes in a window of this size. They come with the screens. */
export const helpPictures = {
  width: 1120,
  height: 720,
  /** `name` is "section/article/number of the step". */
  fileOf: (name: string, language: string) => `/help/${language}/${name.replaceAll('/', '.')}.webp`,
};
