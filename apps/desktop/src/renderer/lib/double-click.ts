/** Until a double click may have ended, what lies under the pointer stays where it is. */
export const DOUBLE_CLICK_MS = 500;
