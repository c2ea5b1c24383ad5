interface ReplyType {
  /** The class that gives the label its icon. */
  icon: string
  label: string
}

const file: ReplyType = { icon: 'ico-history', label: 'File' }

/** How a reply names the message that it answers, by that message's type. */
export const REPLY_TYPES: Readonly<Record<number, ReplyType | undefined>> = {
  2: { icon: 'ico-photo', label: 'Photo' },
  3: { icon: 'ico-video', label: 'Video' },
  4: { icon: 'ico-audio', label: 'Audio' },
  5: file,
  6: file,
  7: file,
  8: file,
  10: { icon: 'ico-history', label: 'Chat History' },
  13: { icon: 'ico-memo', label: 'Memo' },
  22: { icon: 'ico-contact', label: 'Contact Info' },
  24: { icon: 'ico-contact', label: 'Contact Card' },
  31: { icon: 'ico-verified', label: 'Verification' },
  32: { icon: 'ico-poll', label: 'Poll' },
  35: { icon: 'ico-location', label: 'Location' },
}

const LOCALES = ['en-US', 'zh-CN', 'es-ES', 'fr-FR', 'pt-PT', 'de-DE', 'ja-JP', 'ko-KR']
/** Locales that read the texts of en-US. */
const ENGLISH = ['en-GB', 'hi-IN']

/** The texts of each label, in the order of `LOCALES`. */
// biome-ignore format: a line for each label
const languageTranslations: Record<string, string[]> = {
  Photo: ['Photo', '图片', 'Foto', 'Photo', 'Foto', 'Foto', '写真', '사진'],
  Video: ['Video', '视频', 'Video', 'Vidéo', 'Vídeo', 'Video', '映像', '동영상'],
  Audio: ['Audio', '语音', 'Audio', 'Audio', 'Áudio', 'Audio', '音声', '오디오'],
  File: ['File', '文件', 'Archivo', 'Fichier', 'Arquivo', 'Datei', 'ファイル', '파일'],
  'Chat History': ['Chat History', '聊天记录', 'Historial de Chat', 'Historique de discussion', 'Histórico do bate-papo', 'Chat-Verlauf', 'チャット履歴', '채팅 이력'],
  Memo: ['Memo', '备忘录', 'Memo', 'Memo', 'Memo', 'Memo', 'Memo', 'Memo'],
  'Contact Info': ['Contact Info', '联系人信息', 'Información de Contacto', 'Coordonnées de contact', 'Informações de contato', 'Kontaktinformationen', '連絡先', '연락처 정보'],
  'Contact Card': ['Contact Card', '个人名片', 'Tarjeta de Contacto', 'Carte de contact', 'Cartão de contato', 'Kontaktkarte', '連絡先カード', '연락처 카드'],
  Verification: ['Verification', '认证', 'Verificación', 'Vérification', 'Verificação', 'Verifizierung', '検証', '확인'],
  Poll: ['Poll', '投票', 'Encuesta', 'Sondage', 'Pesquisa', 'Umfrage', '投票結果', '투표'],
  Location: ['Location', '位置', 'Ubicación', 'Emplacement', 'Localização', 'Standort', '位置', '위치'],
  Other: ['Unsupported message', '不支持的消息', 'Mensaje no compatible.', 'Message non pris en charge', 'Mensagem sem suporte', 'Nicht unterstützte Nachricht', 'サポートされていないメッセージ', '지원되지 않는 메시지'],
}

/** A label in the language of a locale code, else in English; a label that isn't known says so. */
export function handleConvertLanguageTranslations(key: string, languageCode?: string): string {
  const texts = Object.hasOwn(languageTranslations, key)
    ? languageTranslations[key]
    : languageTranslations.Other
  const locale = ENGLISH.includes(languageCode ?? '') ? 'en-US' : (languageCode ?? '')
  return texts[LOCALES.indexOf(locale)] ?? texts[0]
}
