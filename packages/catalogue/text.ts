const COMBINING_MARKS = /[\u0300-\u036f]/g;
const PLAIN = /^[ -~]*$/;

/** The form in which texts are compared: no accents, no capitals, nothing around them. */
export function foldText(text: string): string {
  // Most names are plain, and there are thousands of them.
  if (PLAIN.test(text)) return text.toLowerCase().trim();
  return text.normalize('NFKD').replace(COMBINING_MARKS, '').toLowerCase().trim();
}

/** A display name sets its phase off by a dash, which the searched text does not have. */
export function foldSearchText(text: string): string {
  return foldText(text).replace(/\s+—\s+/g, ' ');
}

/** The order in which a person expects names. */
export const inOrder = new Intl.Collator().compare;
