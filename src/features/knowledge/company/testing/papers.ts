// Papers as companies really write them, and what each says about a company.

export interface Paper {
  /**
   * A phrase with its article, so that it can stand inside a sentence. It names the layout or
   * language that makes the paper a case of its own: pairs in columns, labels in the first row of
   * a table, buyer and seller side by side, a form left blank. For that form the facts are empty:
   * cleanValue strips "________" to nothing, and plausibleValue refuses "暂无", "N/A" and a mere
   * note such as "（请填写）".
   */
  readonly what: string;
  readonly text: string;
  /** All values by their field. */
  readonly facts: Readonly<Record<string, readonly string[]>>;
}

/**
 * Expected values are written as cleanValue leaves them, not as the text has them. The account
 * "3205 0161 6336 0000 1234" loses its blanks and an e-mail address its capitals, but the phone
 * "+86 20 8221 4567" keeps its blanks. Of an Arabic digit the last four bits remain, so "١"
 * (U+0661) becomes 1. One company may stand under two fields, since extractRuleFacts groups by
 * field and value: the English invoice has it in capitals as company_name and in mixed case as
 * english_name. "The buyer is Northwind Trading Limited" gives only the last three words, because
 * trimEnglishName cuts up to the last small word before a capital.
 */
export const papers: readonly Paper[] = [
  {
    what: 'a business licence in columns',
    text: `营业执照
统一社会信用代码  91440101MA59XYW8NG
名　　称　广州禾木精密机械有限公司
类　　型　有限责任公司(自然人投资或控股)
法定代表人　李晓禾      注册资本　伍佰万元整
成立日期　2017年04月18日
住　　所　广州市黄埔区科丰路85号3栋
经营范围　通用设备制造业；机床零部件加工；货物进出口。（依法须经批准的项目，经相关部门批准后方可开展经营活动）`,
    facts: {
      uscc: ['91440101MA59XYW8NG'],
      company_name: ['广州禾木精密机械有限公司'],
      legal_rep: ['李晓禾'],
      reg_capital: ['伍佰万元整'],
      established: ['2017年04月18日'],
      address: ['广州市黄埔区科丰路85号3栋'],
      business_scope: [
        '通用设备制造业；机床零部件加工；货物进出口。（依法须经批准的项目，经相关部门批准后方可开展经营活动）',
      ],
    },
  },
  {
    what: 'a Chinese tax invoice',
    text: `增值税专用发票
购买方
名    称：无锡青桐电子科技有限公司
纳税人识别号：91310115MA1EXAMP24
地址、电话：无锡市新吴区长江路21号 0510-85214477
开户行及账号：中国建设银行无锡新区支行 3205 0161 6336 0000 1234
货物名称	数量	金额
*电子元件*连接器	200	1,880.00`,
    facts: {
      company_name: ['无锡青桐电子科技有限公司'],
      uscc: ['91310115MA1EXAMP24'],
      address: ['无锡市新吴区长江路21号'],
      phone: ['0510-85214477'],
      bank_name: ['中国建设银行无锡新区支行'],
      bank_account: ['32050161633600001234'],
    },
  },
  {
    what: 'an electronic invoice with buyer and seller side by side',
    text: `购买方信息 名称：上海松果网络科技有限公司    销售方信息 名称：无锡青桐电子科技有限公司
统一社会信用代码/纳税人识别号：91310115MA1EXAMP24   统一社会信用代码/纳税人识别号：91110108MA00DEM03L
备注 销方开户银行:建行无锡新区支行;    银行账号:32050161633600001234;`,
    facts: {
      company_name: ['上海松果网络科技有限公司', '无锡青桐电子科技有限公司'],
      uscc: ['91310115MA1EXAMP24', '91110108MA00DEM03L'],
      bank_name: ['建行无锡新区支行'],
      bank_account: ['32050161633600001234'],
    },
  },
  {
    what: 'a table whose first row holds the labels',
    text: `公司名称\t英文名称\t电话
深圳市宏图精密机械有限公司\tHongtu Ltd\t0755-26881234`,
    facts: {
      phone: ['0755-26881234'],
      company_name: ['深圳市宏图精密机械有限公司'],
      english_name: ['Hongtu Ltd'],
    },
  },
  {
    what: 'a contract of two companies',
    text: `采购合同
甲方（买方）：北京云杉数据技术股份有限公司
乙方（卖方）：广州禾木精密机械有限公司
根据《中华人民共和国民法典》，甲方委托乙方加工零件。
联系人：王敏    电话：010-62881234    传真：无
邮箱：Wang.Min@yunshan.example.com。
付款方式：见附件一。
账户名称：广州禾木精密机械有限公司；开户行：招商银行广州开发区支行；账号：1209 0588 1210 666（基本户）`,
    facts: {
      contact: ['王敏'],
      phone: ['010-62881234'],
      email: ['wang.min@yunshan.example.com'],
      company_name: ['广州禾木精密机械有限公司', '北京云杉数据技术股份有限公司'],
      bank_name: ['招商银行广州开发区支行'],
      bank_account: ['120905881210666'],
    },
  },
  {
    what: "a bank's letter with a table",
    text: `致：深圳市宏图精密机械有限公司
兹证明贵公司在我行开立的账户信息如下：
| 户名 | 深圳市宏图精密机械有限公司 |
| 银行账号 | 4000023409200123456 |
| 开户银行 | 中国工商银行深圳科技园支行 |
| 开户日期 | 2019-03-02 |
客服热线：95588`,
    facts: {
      company_name: ['深圳市宏图精密机械有限公司'],
      bank_account: ['4000023409200123456'],
      bank_name: ['中国工商银行深圳科技园支行'],
    },
  },
  {
    what: 'a company profile in Markdown',
    text: `# 青桐电子

## 公司简介
青桐电子成立于2008年，专注于汽车连接器的研发与生产，
在无锡和槟城设有工厂。

## 联系我们
- **公司地址**：无锡市新吴区长江路21号
- **联系电话**：400-820-1188
- **官网**：www.qingtong.example.com
品牌口号：连接，不止于连接`,
    facts: {
      intro: ['青桐电子成立于2008年，专注于汽车连接器的研发与生产，\n在无锡和槟城设有工厂'],
      address: ['无锡市新吴区长江路21号'],
      phone: ['400-820-1188'],
      website: ['www.qingtong.example.com'],
      slogan: ['连接，不止于连接'],
    },
  },
  {
    what: 'an English invoice',
    text: `COMMERCIAL INVOICE
Seller: Hemu Precision Machinery Co., Ltd.
Address: 85 Kefeng Road, Huangpu District, Guangzhou, China
Tel. No.: +86 20 8221 4567  Fax: N/A
E-mail: nancy@hemu.example.com
The buyer is Northwind Trading Limited, and pays by bank transfer.
Beneficiary Name: HEMU PRECISION MACHINERY CO., LTD.
Bank Name: HSBC Hong Kong
A/C No.: 123-456789-838
IBAN: GB33BUKB20201555555555`,
    facts: {
      address: ['85 Kefeng Road, Huangpu District, Guangzhou, China'],
      phone: ['+86 20 8221 4567'],
      email: ['nancy@hemu.example.com'],
      company_name: ['HEMU PRECISION MACHINERY CO., LTD.'],
      bank_name: ['HSBC Hong Kong'],
      bank_account: ['123456789838', 'GB33BUKB20201555555555'],
      english_name: ['Hemu Precision Machinery Co., Ltd.', 'Northwind Trading Limited'],
    },
  },
  {
    what: 'an English letterhead',
    text: `About us
We build scheduling software for clinics in nine countries.

Registered office: 4 Harbour Street, Dublin 2
VAT number: none
Contact: Niamh Byrne
More on https://www.clinicplan.example/contact.`,
    facts: {
      intro: ['We build scheduling software for clinics in nine countries.'],
      address: ['4 Harbour Street, Dublin 2'],
      contact: ['Niamh Byrne'],
      website: ['https://www.clinicplan.example/contact'],
    },
  },
  {
    what: 'a Malay invoice',
    text: `INVOIS CUKAI
Nama Syarikat: Kilang Maju Jaya Sdn. Bhd.
Alamat: Lot 12, Jalan Perusahaan 3, 13600 Perai, Pulau Pinang
Poskod: 13600
No. Telefon: 04-390 1234   Faks: 04-390 1235
E-mel: akaun@majujaya.example.my
Nama Bank: Maybank Berhad
No. Akaun: 5070 1234 5678`,
    facts: {
      company_name: ['Kilang Maju Jaya Sdn. Bhd.'],
      address: ['Lot 12, Jalan Perusahaan 3, 13600 Perai, Pulau Pinang'],
      postcode: ['13600'],
      phone: ['04-390 1234'],
      fax: ['04-390 1235'],
      email: ['akaun@majujaya.example.my'],
      bank_name: ['Maybank Berhad'],
      bank_account: ['507012345678'],
      english_name: ['Kilang Maju Jaya Sdn. Bhd.'],
    },
  },
  {
    what: 'a Malay profile',
    text: `Profil Syarikat:
Kami membekalkan perabot pejabat sejak tahun 1998.

Tarikh Penubuhan: 12 Mac 1998
Orang untuk dihubungi: Puan Siti Aminah
Laman Web: www.majujaya.example.my`,
    facts: {
      intro: ['Kami membekalkan perabot pejabat sejak tahun 1998.'],
      established: ['12 Mac 1998'],
      contact: ['Puan Siti Aminah'],
      website: ['www.majujaya.example.my'],
    },
  },
  {
    what: 'a Vietnamese letterhead',
    text: `CÔNG TY TNHH SAO BIỂN
Địa chỉ: 12 Lê Lợi, Quận 1, TP. Hồ Chí Minh
Điện thoại: 028 3822 1234 - Email: info@saobien.example.vn
Số tài khoản: 0071001234567 tại Ngân hàng Sao Mai`,
    facts: {
      address: ['12 Lê Lợi, Quận 1, TP. Hồ Chí Minh'],
      phone: ['028 3822 1234'],
      email: ['info@saobien.example.vn'],
      bank_account: ['0071001234567'],
    },
  },
  {
    what: 'an Arabic invoice with Arabic digits',
    text: `فاتورة ضريبية
اسم الشركة: شركة النخيل للتجارة العامة ذ.م.م
الرقم الضريبي: ١٠٠٢٣٤٥٦٧٨٩٠٠٠٣
العنوان: شارع الشيخ زايد، دبي، الإمارات العربية المتحدة
الهاتف: +971 4 333 1234
البريد الإلكتروني: info@nakheel-trade.example.ae`,
    facts: {
      company_name: ['شركة النخيل للتجارة العامة ذ.م.م'],
      uscc: ['100234567890003'],
      address: ['شارع الشيخ زايد، دبي، الإمارات العربية المتحدة'],
      phone: ['+971 4 333 1234'],
      email: ['info@nakheel-trade.example.ae'],
    },
  },
  {
    what: "an Arabic bank's letter",
    text: `إلى من يهمه الأمر
اسم الحساب | شركة النخيل للتجارة العامة
اسم البنك | بنك دبي الأول
رقم الآيبان | AE07 0331 2345 6789 0123 456
تاريخ التأسيس: 2011/05/03`,
    facts: {
      company_name: ['شركة النخيل للتجارة العامة'],
      bank_name: ['بنك دبي الأول'],
      bank_account: ['AE070331234567890123456'],
      established: ['2011/05/03'],
    },
  },
  {
    what: 'a form that nobody filled in',
    text: `供应商登记表
公司名称：________    税号：
联系人：（请填写）    电话：暂无
邮箱：N/A
本表由采购部保存。`,
    facts: {},
  },
];
