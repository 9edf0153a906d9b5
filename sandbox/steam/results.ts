/** Steam's numbers for how something went. */
export const RESULT = {
  ok: 1,
  invalidPassword: 5,
  loggedInElsewhere: 6,
  accessDenied: 15,
  revoked: 26,
  expired: 27,
  duplicateRequest: 29,
  loggedOnAgain: 34,
  invalidMailCode: 65,
  needsCode: 85,
  invalidPhoneCode: 88,
};
