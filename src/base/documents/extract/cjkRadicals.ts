// Many PDF files hold radicals in place of the ordinary Chinese characters that look the same: nobody would find these.

const FOLDED: Readonly<Record<string, string>> = {
  ...{ '\u2e8c': '小', '\u2e8d': '小', '\u2e95': '彐', '\u2e9f': '母', '\u2ea0': '民', '\u2ea3': '灬', '\u2ea9': '王' },
  ...{ '\u2eaa': '疋', '\u2eae': '竹', '\u2eb3': '网', '\u2eb6': '羊', '\u2ebc': '月', '\u2ec4': '西', '\u2ec5': '见' },
  ...{ '\u2ec8': '讠', '\u2ec9': '贝', '\u2ecb': '车', '\u2ed0': '钅', '\u2ed3': '长', '\u2ed4': '门', '\u2ed7': '雨' },
  ...{ '\u2ed8': '青', '\u2eda': '页', '\u2edb': '风', '\u2edc': '飞', '\u2edd': '食', '\u2ee0': '饣', '\u2ee2': '马' },
  ...{ '\u2ee3': '骨', '\u2ee5': '鱼', '\u2ee9': '黄', '\u2eea': '黾', '\u2eec': '齐', '\u2eee': '齿', '\u2ef0': '龙' },
  ...{ '\u2ef3': '龟' },
};

/** The second block has its ordinary characters in Unicode itself. */
export const foldCjkRadicals = (text: string): string =>
  text.replace(/[\u2e80-\u2eff\u2f00-\u2fd5]/g, (radical) => FOLDED[radical] ?? radical.normalize('NFKC'));
