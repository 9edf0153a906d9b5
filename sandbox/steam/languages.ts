/** What Steam's sites can say in a language other than English. */
interface Phrases {
  /** Sentences that a refusal begins with, by how they begin in English. */
  known: Record<string, string>;
  /** For all that is not in the table. */
  other: string;
}

export type SteamLanguage = 'russian' | 'schinese' | 'turkish';

/**
 * The `Record` makes the compiler demand an entry for each language in `SteamLanguage`. The keys
 * of `known` must match the English answers to the letter, since they are compared with how a
 * sentence begins; a sentence that begins otherwise falls to `other`.
 */
const PHRASES: Record<SteamLanguage, Phrases> = {
  russian: {
    known: {
      'The item specified is no longer in your inventory':
        'Указанного предмета больше нет в вашем инвентаре, или его нельзя продать на Торговой площадке.',
      'You already have a listing for this item':
        'Этот предмет уже выставлен вами на продажу и ожидает подтверждения.',
      'There was a problem listing your item':
        'При выставлении предмета произошла ошибка. Обновите страницу и попробуйте ещё раз.',
      'You have too many listings pending': 'Слишком много лотов ожидает подтверждения.',
      'You cannot sell any items until your previous action completes':
        'Вы не можете продавать предметы, пока не завершится предыдущее действие.',
      'The price entered plus the sum':
        'Сумма цены и всех выставленных лотов превышает допустимый баланс кошелька.',
    },
    other: 'Во время обработки вашего запроса произошла ошибка. Повторите попытку позже.',
  },
  schinese: {
    known: {
      'The item specified is no longer in your inventory':
        '指定的物品已不在您的库存中，或不允许在社区市场上交易。',
      'You already have a listing for this item': '此物品已有一个等待确认的上架信息。',
      'There was a problem listing your item': '上架您的物品时出现问题。请刷新页面后重试。',
      'You have too many listings pending': '您有太多等待确认的上架物品。',
      'You cannot sell any items until your previous action completes':
        '在上一操作完成之前，您无法出售任何物品。',
      'The price entered plus the sum': '所输入的价格加上未完成上架的总额会超出钱包余额上限。',
    },
    other: '处理您的请求时发生错误。请稍后再试。',
  },
  turkish: {
    known: {
      'The item specified is no longer in your inventory':
        'Belirtilen öğe artık envanterinizde değil veya Topluluk Pazarında satılamaz.',
      'You already have a listing for this item':
        'Bu öğe için zaten onay bekleyen bir ilanınız var.',
      'There was a problem listing your item':
        'Öğeniz satışa konurken bir sorun oluştu. Sayfayı yenileyip tekrar deneyin.',
      'You have too many listings pending': 'Onay bekleyen çok fazla ilanınız var.',
      'You cannot sell any items until your previous action completes':
        'Önceki işleminiz tamamlanana kadar öğe satamazsınız.',
      'The price entered plus the sum':
        'Girilen fiyat ile ilanlarınızın toplamı cüzdan sınırını aşıyor.',
    },
    other: 'İsteğiniz işlenirken bir hata oluştu. Lütfen daha sonra tekrar deneyin.',
  },
};

/**
 * Only strings under these keys are put into the other language. Names, ids and flags beside them
 * pass through as they are, and so does a `message` that is a number or null.
 */
const SPOKEN = new Set(['message', 'strError']);

/** An answer as someone gets it who has not asked for English. Codes at its end stay. */
export function spokenIn(language: SteamLanguage, body: string): string {
  const { known, other } = PHRASES[language];
  const translated = (sentence: string) => {
    // The first key that the sentence begins with wins. Without a match, `?? []` leaves `phrase`
    // undefined instead of failing on the destructuring.
    const [, phrase] = Object.entries(known).find(([begin]) => sentence.startsWith(begin)) ?? [];
    // Takes the bracketed number with the space before it, so that it can be appended as it
    // stands: in Turkish 'You have too many listings pending (25)' becomes 'Onay bekleyen çok
    // fazla ilanınız var. (25)'. Brackets without digits, or not at the end, are dropped with the
    // English.
    const [code = ''] = / \(\d+\)\s*$/.exec(sentence) ?? [];
    return `${phrase ?? other}${code}`;
  };
  try {
    // The reviver visits nested values too, so a `strError` deep in the answer is found. A body
    // that is no JSON throws in the parsing and lands in the `catch`.
    return JSON.stringify(JSON.parse(body), (key, value) =>
      SPOKEN.has(key) && typeof value === 'string' ? translated(value) : value,
    );
  } catch {
    // A page, whose words nobody reads.
    return body;
  }
}
