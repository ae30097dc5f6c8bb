// Descriptions of published connectors in further languages, by the connector's name. `h` is the hash of the text that was
// translated, `d` its translation.

export type TranslationTable = Readonly<Record<string, { readonly h: string; readonly d: string }>>;

/**
 * The outer key is a language code and the inner key a connector name. `h` hashes the source text,
 * not the translation, so one connector carries the same `h` in each language: tavily has
 * 'bc8630fc' under ar, ms and vi alike. When a source text changes, `h` and `d` have to change
 * together in all three filled tables; a new `h` beside an old `d` would mark a stale translation
 * as current. A language or name that isn't listed yields undefined at run time, though the Record
 * type doesn't say so, and the empty tables do that for each name.
 */
export const MCP_REGISTRY_I18N: Readonly<Record<string, TranslationTable>> = {
  ar: {
    tavily: { h: 'bc8630fc', d: 'بحث في الويب معدّ للذكاء الاصطناعي: يجد المصادر ويقرأ الصفحات ومواقع كاملة' },
    firecrawl: { h: '01a4a53c', d: 'يحوّل صفحات الويب والمواقع الكاملة إلى نص مرتّب أو بيانات منظمة' },
    context7: { h: 'ff38b3a5', d: 'يبحث في أحدث وثائق المكتبات مفتوحة المصدر وأمثلة شيفرتها' },
    slack: {
      h: '5711d2b2',
      d: 'يبحث في قنوات Slack ورسائله الخاصة ومحادثاته ويقرؤها، ولا يمكنه النشر ما لم تسمح بذلك',
    },
    linear: { h: '284cb09f', d: 'يبحث عن المهام والمشاريع في Linear وينشئها ويحدّثها' },
    hubspot: { h: '5c81e16b', d: 'يقرأ جهات الاتصال والشركات والصفقات والملاحظات في HubSpot ويحدّثها' },
    stripe: { h: '42708804', d: 'يبحث عن العملاء والمدفوعات والفواتير والمبالغ المستردة في Stripe وينشئ روابط دفع' },
    figma: { h: 'a66cf917', d: 'يقرأ تخطيط تصاميم Figma ومقاساتها وألوانها وصورها' },
    amap: { h: '57bc2fc6', d: 'يجد الأماكن والطرق والمسافات والطقس في بر الصين الرئيسي' },
    grafana: { h: '5bc4a975', d: 'يستعلم عن لوحات المعلومات والمقاييس والسجلات والتنبيهات في Grafana' },
    kubernetes: { h: '15d48650', d: 'يراقب مجموعات Kubernetes ويديرها، ولا يمكنه حذف أي شيء' },
    clickhouse: { h: 'cfc576e7', d: 'يستعلم من ClickHouse ويعرض جداوله، للقراءة فقط' },
    time: { h: '305e4b96', d: 'يخبر بالوقت في أي مكان ويحوّل بين المناطق الزمنية' },
  },
  ms: {
    tavily: { h: 'bc8630fc', d: 'Carian web untuk AI: mencari sumber, membaca halaman dan seluruh laman web' },
    firecrawl: { h: '01a4a53c', d: 'Menukar halaman web dan seluruh laman menjadi teks kemas atau data berstruktur' },
    context7: { h: 'ff38b3a5', d: 'Mencari dokumentasi terkini dan contoh kod pustaka sumber terbuka' },
    slack: {
      h: '5711d2b2',
      d: 'Mencari dan membaca saluran, mesej peribadi dan bebenang Slack; tidak boleh menghantar mesej kecuali anda benarkan',
    },
    linear: { h: '284cb09f', d: 'Mencari, mencipta dan mengemas kini isu serta projek dalam Linear' },
    hubspot: { h: '5c81e16b', d: 'Membaca dan mengemas kini kenalan, syarikat, urus niaga dan nota dalam HubSpot' },
    stripe: {
      h: '42708804',
      d: 'Mencari pelanggan, bayaran, invois dan bayaran balik dalam Stripe serta mencipta pautan bayaran',
    },
    figma: { h: 'a66cf917', d: 'Membaca susun atur, saiz, warna dan gambar reka bentuk Figma' },
    amap: { h: '57bc2fc6', d: 'Mencari tempat, laluan, jarak dan cuaca di tanah besar China' },
    grafana: { h: '5bc4a975', d: 'Menyoal papan pemuka, metrik, log dan amaran dalam Grafana' },
    kubernetes: { h: '15d48650', d: 'Memantau dan mengurus kluster Kubernetes; tidak boleh memadam apa-apa' },
    clickhouse: { h: 'cfc576e7', d: 'Menyoal ClickHouse dan menunjukkan jadualnya; baca sahaja' },
    time: { h: '305e4b96', d: 'Memberitahu waktu di mana-mana dan menukar antara zon waktu' },
  },
  vi: {
    tavily: { h: 'bc8630fc', d: 'Tìm kiếm web dành cho AI: tìm nguồn, đọc trang và cả trang web' },
    firecrawl: { h: '01a4a53c', d: 'Chuyển trang web và cả trang thành văn bản gọn gàng hoặc dữ liệu có cấu trúc' },
    context7: { h: 'ff38b3a5', d: 'Tra cứu tài liệu mới nhất và mã ví dụ của các thư viện mã nguồn mở' },
    slack: {
      h: '5711d2b2',
      d: 'Tìm và đọc kênh, tin nhắn riêng và chuỗi thảo luận trên Slack; không thể gửi tin trừ khi bạn cho phép',
    },
    linear: { h: '284cb09f', d: 'Tìm, tạo và cập nhật công việc và dự án trong Linear' },
    hubspot: { h: '5c81e16b', d: 'Đọc và cập nhật liên hệ, công ty, giao dịch và ghi chú trong HubSpot' },
    stripe: {
      h: '42708804',
      d: 'Tra cứu khách hàng, khoản thanh toán, hóa đơn và hoàn tiền trong Stripe, tạo liên kết thanh toán',
    },
    figma: { h: 'a66cf917', d: 'Đọc bố cục, kích thước, màu sắc và hình ảnh của thiết kế Figma' },
    amap: { h: '57bc2fc6', d: 'Tìm địa điểm, đường đi, khoảng cách và thời tiết ở Trung Quốc đại lục' },
    grafana: { h: '5bc4a975', d: 'Truy vấn bảng điều khiển, chỉ số, nhật ký và cảnh báo trong Grafana' },
    kubernetes: { h: '15d48650', d: 'Theo dõi và quản lý cụm Kubernetes; không thể xóa bất cứ thứ gì' },
    clickhouse: { h: 'cfc576e7', d: 'Truy vấn ClickHouse và xem các bảng; chỉ đọc' },
    time: { h: '305e4b96', d: 'Cho biết giờ ở bất cứ đâu và đổi giữa các múi giờ' },
  },
  // The vendor writes both of these itself.
  en: {},
  zh: {},
};
