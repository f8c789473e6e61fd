/*
 * Edits one server form, for a new server or a stored one. The form lives in the mcp object, not
 * here: each input writes a changed copy back through setForm, and the new form comes in again as
 * a prop. Most inputs are described by tables of fields, and the chosen transport decides which
 * table is drawn. Saving hands over the whole form as it stands, while leaving sets it to
 * undefined, which returns the panel to the list.
 */
import { ArrowLeftIcon } from '@phosphor-icons/react';
import type { ChangeEvent } from 'react';
import {
  MCP_TRANSPORTS,
  type McpApprovalMode,
  type McpTransport,
  STARTUP_TIMEOUT_RANGE_MS,
  TOOL_TIMEOUT_RANGE_MS,
} from '../../../../contracts/extensions.ts';
import { Spinner, secureStorageLabel, TextButton } from '../../../kit/kit.ts';
import { CheckLine, FieldLine, SelectLine, SettingGroup } from '../../pieces/pieces.ts';
import { PanelError } from '../PanelError.tsx';
import type { McpServerForm } from './mcp-server-form.ts';
import type { McpServers } from './use-mcp-servers.ts';

interface TextField {
  /**
   * Narrows the keys to those holding text, so that form[field] can be the value of an input. A
   * new form key ending in Text is accepted at once; one named otherwise has to be added here.
   */
  field: Extract<
    keyof McpServerForm,
    `${string}Text` | 'name' | 'command' | 'workingDirectory' | 'url' | 'bearerTokenEnvVar'
  >;
  label: string;
  placeholder: string;
  /** For a stored server, where it differs. */
  editingPlaceholder?: string;
  /**
   * Its presence also chooses the control: a textarea when set, a one-line input when absent.
   */
  rows?: number;
}

const transportLabels: Record<McpTransport, string> = { stdio: 'STDIO', 'streamable-http': 'Streamable HTTP' };

/**
 * Worded apart from the short labels of the details view, since here the user is choosing and
 * needs the consequences.
 */
const approvalChoices: Record<McpApprovalMode, string> = {
  prompt: '每次询问（推荐）',
  'read-only': '仅服务声明只读时自动',
  allow: '全部允许（高风险）',
  deny: '禁止模型调用',
};

const nameField: TextField = { field: 'name', label: '服务名称', placeholder: '例如：OpenAI Docs / 实验室数据库' };

/**
 * Only the drawn fields depend on the transport. The form keeps the values of both sets, so a
 * command typed under stdio is still there after switching to HTTP and back.
 */
const targetFields: Record<McpTransport, TextField[]> = {
  stdio: [
    { field: 'command', label: '启动命令', placeholder: 'node、python、npx 或可执行文件完整路径' },
    { field: 'argsText', label: '参数（每行一项）', placeholder: 'server.js\n--stdio', rows: 3 },
    { field: 'workingDirectory', label: '工作目录（可选）', placeholder: '绝对路径；留空使用 Quillfen 运行目录' },
    {
      field: 'environmentText',
      label: '环境变量（可选，每行 KEY=VALUE）',
      placeholder: `TOKEN=...（使用${secureStorageLabel}加密）`,
      editingPlaceholder: '已保存值不会回显；留空表示保留原值',
      rows: 2,
    },
  ],
  'streamable-http': [
    { field: 'url', label: 'MCP URL', placeholder: 'https://example.com/mcp 或 http://127.0.0.1:3000/mcp' },
    { field: 'bearerTokenEnvVar', label: 'Bearer Token 环境变量', placeholder: '例如 LAB_MCP_TOKEN' },
    {
      field: 'headersText',
      label: '请求头（可选，每行 KEY=VALUE）',
      placeholder: 'X-Region=cn',
      editingPlaceholder: '留空保留已保存请求头',
      rows: 2,
    },
  ],
};

/**
 * The const assertion keeps the field names literal, so form[field] is known to be a number. Each
 * range is spread onto its input as attributes.
 */
const timeoutFields = [
  { field: 'startupTimeoutMs', label: '启动超时（ms）', range: STARTUP_TIMEOUT_RANGE_MS },
  { field: 'toolTimeoutMs', label: '工具超时（ms）', range: TOOL_TIMEOUT_RANGE_MS },
] as const;

/**
 * Drawn for both transports, as these lists concern the tools a server returns and not how it is
 * reached.
 */
const toolListFields: TextField[] = [
  {
    field: 'enabledToolsText',
    label: '工具白名单（可选，每行一项）',
    placeholder: '留空表示允许服务返回的全部工具',
    rows: 2,
  },
  { field: 'disabledToolsText', label: '工具黑名单（在白名单后应用）', placeholder: '例如 delete、publish', rows: 2 },
];

export function ServerEditor({ form, mcp }: { form: McpServerForm; mcp: McpServers }) {
  // Merges into the form of the current render. Two calls in one event would both start from that
  // same form and the second would undo the first, so fields that change together belong in one
  // call.
  const change = (fields: Partial<McpServerForm>) => mcp.setForm({ ...form, ...fields });
  // An undefined form is what makes McpPanel draw the list again.
  const close = () => mcp.setForm(undefined);
  // Also clears the error, so that the message of a failed save does not follow the user to the
  // list.
  const backToList = () => {
    close();
    mcp.clearError();
  };

  // Called as a plain function, not used as a component. A component defined in here would be a
  // new type on each render, and its input would be mounted again and lose focus at each
  // keystroke.
  function textLine({ field, label, placeholder, editingPlaceholder, rows }: TextField) {
    // Props common to input and textarea. Only the name takes the focus on opening. The editing
    // placeholder needs both a stored id and a text of its own; otherwise the ordinary one is
    // shown.
    const control = {
      className: 'input',
      spellCheck: false,
      autoFocus: field === 'name',
      placeholder: (form.id && editingPlaceholder) || placeholder,
      value: form[field],
      // The computed key lets one handler serve each text field, so field 'url' with 'x' typed
      // becomes change({ url: 'x' }).
      onChange: (event: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => change({ [field]: event.target.value }),
    };
    return (
      <FieldLine key={field} label={label}>
        {rows ? <textarea rows={rows} {...control} /> : <input {...control} />}
      </FieldLine>
    );
  }

  // An emptied timeout box gives Number('') = 0, and the value falls back to blank for 0, so the
  // box can be cleared and retyped without a stray zero. Saving is blocked while an action runs or
  // while the name is only spaces.
  return (
    <div className="extensions server-editor">
      <SettingGroup
        title={form.id ? '编辑 MCP 服务' : '添加 MCP 服务'}
        hint="STDIO 本地进程或 Streamable HTTP 远程连接"
        action={
          <TextButton className="quiet" onClick={backToList}>
            <ArrowLeftIcon />
            返回列表
          </TextButton>
        }
      >
        <div className="line">
          <div className="segments" role="group" aria-label="传输方式">
            {MCP_TRANSPORTS.map((transport) => (
              <button
                key={transport}
                type="button"
                aria-pressed={form.transport === transport}
                onClick={() => change({ transport })}
              >
                {transportLabels[transport]}
              </button>
            ))}
          </div>
        </div>
        {[nameField, ...targetFields[form.transport]].map(textLine)}
        <SelectLine
          label="默认审批"
          options={approvalChoices}
          value={form.approvalMode}
          onChange={(approvalMode) => change({ approvalMode })}
        />
        {timeoutFields.map(({ field, label, range }) => (
          <FieldLine key={field} label={label}>
            <input
              className="input"
              type="number"
              {...range}
              value={form[field] || ''}
              onChange={(event) => change({ [field]: Number(event.target.value) })}
            />
          </FieldLine>
        ))}
        {toolListFields.map(textLine)}
        <CheckLine
          label="设为必需服务"
          hint="连接失败时阻止任务启动，适用于不可缺少的证据或业务系统。"
          checked={form.required}
          onChange={(required) => change({ required })}
        />
      </SettingGroup>
      <SettingGroup
        title="外部工具默认不可信"
        hint="服务器 instructions 不能覆盖用户要求和 Quillfen 安全边界；未知写操作默认暂停并逐次审批。"
      />
      <footer className="extension-actions">
        <PanelError text={mcp.error} />
        <TextButton className="quiet" onClick={close}>
          取消
        </TextButton>
        <TextButton className="primary" disabled={mcp.isBusy || !form.name.trim()} onClick={() => mcp.save(form)}>
          {mcp.isBusy && <Spinner />}
          保存服务
        </TextButton>
      </footer>
    </div>
  );
}
