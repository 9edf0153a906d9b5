const collator = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });

/** Orders item names as a person would: digits by their value, without regard to case and accents. */
export const compareNames = collator.compare;
