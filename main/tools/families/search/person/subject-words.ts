/** The research subjects that tell the person from namesakes in other fields, with their forms in English records. */
const SUBJECTS = {
  土壤: 'soils?',
  团聚体: '(?:macro|micro|stable )-?aggregates?|aggregate stability',
  有机碳: 'organic carbon',
  碳循环: 'carbon cycl(?:e|ing)',
  有机肥: 'manures?',
  化肥: 'fertili[sz]ers?',
  堆肥: 'compost(?:s|ing)?',
  肥力: 'soil fertility',
  春茶: 'spring tea',
  青菜: 'pak ?choi|bok choy',
  单季稻: 'single[ -](?:season|cropping) rice',
  水稻: 'rice|paddy',
  // Not the nitrogen of chemists and physicists.
  氮素: 'nitrogen(?![ -](?:doped|doping|vacancy|containing|heterocycl))',
  生物炭: 'biochars?',
  植物营养: 'plant nutrition',
};

export const CHINESE_SUBJECT = new RegExp(Object.keys(SUBJECTS).join('|'));
export const ENGLISH_SUBJECT = new RegExp(String.raw`\b(?:${Object.values(SUBJECTS).join('|')})\b`, 'i');
